/** The income statement of a range of dates. */
import type { IncomeLine, IncomeStatement, MisplacedAccount } from '../../../../src/reports/types.ts'
import { moneyText } from '../../../engines/index.ts'
import { act, type Html, html, icon, notice } from '../../../kit/index.ts'
import { erpModules } from '../../../shell/modules.ts'
import { drawReport } from '../loading.ts'
import { openLineItemDrilldownModal, openPendingLine } from './drilldown.ts'
import { companyName, labelledAmount } from './parts.ts'

export async function renderIncomeStatementTab(view: HTMLElement): Promise<void> {
  const isShown = await drawReport<IncomeStatement>(view, {
    tab: 'pnl',
    path: 'income-statement',
    loading: 'جاري استخراج قائمة الدخل واحتساب الحركات المحاسبية...',
    failure: 'خطأ في إعداد قائمة الدخل:',
    keep: (data) => {
      erpModules._currentIncomeStatement = data
    },
    draw,
  })
  if (isShown) openPendingLine('pnl')
}

function draw({ company, filters, summary, reconciliation, sections }: IncomeStatement): Html {
  const { isReconciled, message, difference, accounts } = reconciliation
  const figure = isReconciled
    ? labelledAmount('صافي ربح الفترة:', summary.netProfit)
    : labelledAmount('الفارق:', difference)
  return html`${notice(isReconciled ? 'success' : 'danger', isReconciled ? 'check' : 'warning', html`${message} ${figure}${accounts.length > 0 && misplaced(accounts)}`)}
    <section class="card statement">
      <header class="statement-head"><h2>${companyName(company)}</h2><h3>قائمة الدخل والأرباح والخسائر (Income Statement)</h3>
        <p>عن الفترة من <b><bdi>${filters.dateFrom}</bdi></b> إلى <b><bdi>${filters.dateTo}</bdi></b>
          ${filters.periodName && `[${filters.periodName}]`} | العملة: <b>${company.currency}</b></p></header>
      <table class="table"><thead><tr><th>بند القائمة المالية</th><th class="num">القيمة (${company.currency})</th><th>تفصيل الحسابات</th></tr></thead>
        <tbody>${sections.map(lineRow)}</tbody></table>
    </section>`
}

const misplaced = (accounts: readonly MisplacedAccount[]): Html =>
  html`<p>حسابات لا يتفق نوعها مع موضعها في القوائم، ويُصحح ذلك من «تصنيف وخرائط الحسابات»:</p>
    <ul>${accounts.map(
      ({ code, name_ar, amount }) =>
        html`<li><bdi>${code}</bdi> - ${name_ar}: <bdi class="nowrap">${moneyText(amount)}</bdi></li>`,
    )}</ul>`

function lineRow({
  key,
  label_ar,
  amount,
  is_contra,
  is_subtotal,
  is_final,
  accounts = [],
}: IncomeLine): Html {
  const shown = moneyText(amount)
  const look = is_final ? 'statement-final' : is_subtotal && 'statement-subtotal'
  return html`<tr class="${look}">
    <td>${label_ar}</td>
    <td class="num ${look && (amount < 0 ? 'text-danger' : is_final && 'text-success')}"><bdi>${is_contra && amount > 0 ? `(${shown})` : shown}</bdi></td>
    <td>${
      accounts.length > 0
        ? html`<button type="button" class="btn btn-sm btn-quiet" ${act('click', openLineItemDrilldownModal, 'pnl', key, label_ar)}
            >${icon('view')}كشف (${accounts.length})</button>`
        : '—'
    }</td></tr>`
}
