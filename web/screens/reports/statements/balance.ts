/** The balance sheet at the end of a range of dates. */
import { SECTIONS } from '../../../../core/statements.ts'
import type { BalanceLine, BalanceSheet } from '../../../../src/reports/types.ts'
import { moneyText } from '../../../engines/index.ts'
import { act, type Html, html, icon, notice } from '../../../kit/index.ts'
import { erpModules } from '../../../shell/modules.ts'
import { drawReport } from '../loading.ts'
import { openLineItemDrilldownModal, openPendingLine } from './drilldown.ts'
import { companyName, labelledAmount, lineOf } from './parts.ts'

export async function renderBalanceSheetTab(view: HTMLElement): Promise<void> {
  const isShown = await drawReport<BalanceSheet>(view, {
    tab: 'balance-sheet',
    path: 'balance-sheet',
    loading: 'جاري استخراج الميزانية العمومية والتحقق من معادلة المركز المالي...',
    failure: 'خطأ في إعداد الميزانية العمومية:',
    keep: (data) => {
      erpModules._currentBalanceSheet = data
    },
    draw,
  })
  if (isShown) openPendingLine('balance-sheet')
}

function draw(sheet: BalanceSheet): Html {
  const { company, filters, equation, assets, liabilities, equity } = sheet
  const { isBalanced, banner, totalAssets, discrepancy, totalLiabilitiesAndEquity } = equation
  const figure = isBalanced
    ? labelledAmount('مجموع المركز المالي:', totalAssets)
    : labelledAmount('فارق عدم الاتزان:', discrepancy)
  const lines = (...group: string[]) =>
    SECTIONS.filter((section) => section.group?.join() === group.join()).map((section) =>
      groupLine(section.key, section.labels.screen, lineOf(sheet, section.group, section.line)),
    )
  const total = (label: string, amount: number, look = 'statement-subtotal') =>
    html`<tr class="${look}"><td>${label}</td><td class="num">${moneyText(amount)}</td></tr>`
  const heading = (text: string) => html`<tr class="statement-block"><th colspan="2">${text}</th></tr>`
  const profit = equity.currentPeriodProfit.amount
  return html`${notice(isBalanced ? 'success' : 'danger', isBalanced ? 'check' : 'warning', html`${banner.message} ${figure}`)}
    <section class="card statement">
      <header class="statement-head"><h2>${companyName(company)}</h2><h3>الميزانية العمومية والمركز المالي (Balance Sheet)</h3>
        <p>كما في <b><bdi>${filters.dateTo}</bdi></b> | العملة: <b>${company.currency}</b></p></header>
      <div class="statement-sides">
        <table class="table"><caption>الأصول والموجودات (Assets)</caption><tbody>
          ${heading('أولاً: الأصول المتداولة')}${lines('assets', 'current')}${total('إجمالي الأصول المتداولة', assets.current.total)}
          ${heading('ثانياً: الأصول غير المتداولة (الثابتة)')}${lines('assets', 'nonCurrent')}${total('إجمالي الأصول غير المتداولة', assets.nonCurrent.total)}
          ${total('مجموع الأصول', assets.totalAssets, 'statement-final')}</tbody></table>
        <table class="table"><caption>الالتزامات وحقوق الملكية (Liabilities & Equity)</caption><tbody>
          ${heading('أولاً: الالتزامات المتداولة')}${lines('liabilities', 'current')}${total('إجمالي الالتزامات المتداولة', liabilities.current.total)}
          ${heading('ثانياً: الالتزامات غير المتداولة')}${lines('liabilities', 'nonCurrent')}${total('إجمالي الالتزامات', liabilities.totalLiabilities)}
          ${heading('ثالثاً: حقوق الملكية ورأس المال')}${lines('equity')}
          <tr><td>أرباح (خسائر) الفترة الجارية</td><td class="num ${profit < 0 ? 'text-danger' : 'text-success'}">${moneyText(profit)}</td></tr>
          ${total('إجمالي حقوق الملكية', equity.totalEquity)}
          ${total('مجموع الالتزامات وحقوق الملكية', totalLiabilitiesAndEquity, 'statement-final')}</tbody></table>
      </div>
    </section>`
}

const groupLine = (key: string, label: string, line: BalanceLine | undefined): Html =>
  html`<tr><td>${label} ${
    (line?.accounts.length ?? 0) > 0 &&
    html`<button type="button" class="btn btn-sm btn-quiet" aria-label="كشف ${label}" title="كشف الحسابات"
      ${act('click', openLineItemDrilldownModal, 'balance-sheet', key, label)}>${icon('view')}</button>`
  }</td><td class="num">${moneyText(line?.amount ?? 0)}</td></tr>`
