/** The printed account statement. */
import { safeFileName } from '../../../../core/text.ts'
import { formatShortDate, moneyText, openReportPreview } from '../../../engines/index.ts'
import { amountOrDash } from '../../../frame/reportParts.ts'
import {
  a4Document,
  bidi,
  bidiWithCodes,
  companyBlock,
  type Html,
  html,
  printedAt,
  printedHeading,
  showToast,
  signatureRow,
} from '../../../kit/index.ts'
import { yearTitle } from '../../../shell/fiscalYear.ts'
import { addMembers, erpModules } from '../../../shell/modules.ts'
import { session } from '../../../shell/session.ts'
import { daysOutsideYear, outsideYearWarning } from '../../fiscal/outsideYear.ts'
import { describeBalance, memoOf, notCarriedOverWarning, PARTNERS, type Statement } from './account.ts'

async function printPartnerAccountActivity(): Promise<void> {
  const statement = erpModules._currentActivityReportData
  if (!statement) return showToast('بيانات كشف الحساب غير متوفرة للطباعة.', 'error')
  const { partnerName, account } = statement
  const name = `كشف_حساب_${safeFileName(partnerName || 'partner')}_${safeFileName(account.code ?? '')}.pdf`
  await openReportPreview(buildPrintablePartnerActivityHtml(statement), name, `كشف حساب: ${partnerName}`)
}

export function buildPrintablePartnerActivityHtml(statement: Statement): string {
  const { partnerType, account, year, netMovement } = statement
  const texts = PARTNERS[partnerType]
  const name = statement.partnerName || texts.missingName
  const { title, shown, full, status, tone } = describeBalance(statement)
  const notes = [outsideYearWarning(year, statement), notCarriedOverWarning(statement)]
  const card = (value: string, label: string, look = '', note = '') =>
    html`<div class="${look}"><b><bdi>${value}</bdi></b>${label}${note && html`<div>${note}</div>`}</div>`
  return a4Document({
    title: `كشف حركة حساب — ${name}`,
    css: CSS,
    body: html`<header class="print-header">
        ${companyBlock(session.currentCompany)}
        <div>
          ${printedHeading(texts.title)}
          <div>${periodOf(statement)}</div>
          ${year && html`<div>${yearTitle(year)}</div>`}
          <div>تاريخ الاستخراج: ${printedAt('ar-EG')}</div>
          <div>المسؤول: ${session.currentUser?.name || 'مدير النظام'}</div>
        </div>
      </header>
      <section class="statement-party">
        <div><b>${name}</b>
          <div>كود الحساب: <bdi>${account.code || '-'}</bdi> | اسم الحساب المالي: ${account.name_ar || name} | التصنيف المالي: ${texts.classification}</div>
        </div>
        <div>حالة الرصيد النهائي:<b class="${tone}">${status || `رصيد متزن (${moneyText(0)})`}</b></div>
      </section>
      ${notes.map((note) => note && html`<p><b>${bidi(note)}</b></p>`)}
      ${
        daysOutsideYear(year, statement) !== 'all' &&
        html`<div class="print-cards">
        ${card(moneyText(statement.openingBalance), 'الرصيد الافتتاحي')}
        ${card(moneyText(statement.totalDebit), 'إجمالي المدين (+)', 'success')}
        ${card(moneyText(statement.totalCredit), 'إجمالي الدائن (-)', 'warning')}
        ${card(moneyText(netMovement), 'صافي حركة الفترة', netMovement < 0 ? 'danger' : 'success')}
        ${card(shown, title, '', full)}
      </div>
      ${ledgerTable(statement, full)}`
      }
      ${signatureRow(['إعداد المحاسب', 'المراجعة والتدقيق', 'اعتماد الإدارة المالية'])}
      <footer class="print-footer">
        <span>نظام VUVIDAZUR AZE — منظومة إدارة موارد المؤسسات لسطح المكتب</span>
        <span>كشف رسمي معتمد مستخرج من سجلات الأستاذ العام ودفتر اليومية</span>
      </footer>`,
  })
}

function periodOf({ dateFrom, dateTo }: Statement): string {
  const from = formatShortDate(dateFrom)
  const to = formatShortDate(dateTo)
  if (dateFrom) return `من تاريخ ${from} ${dateTo ? `إلى تاريخ ${to}` : 'حتى تاريخه'}`
  return dateTo ? `جميع الحركات حتى تاريخ ${to}` : 'كامل الحركات المسجلة'
}

/** The totals are repeated at the foot of each page. */
function ledgerTable(
  { rows, dateFrom, openingBalance, totalDebit, totalCredit }: Statement,
  full: string,
): Html {
  return html`<table class="print-table">
    <thead><tr><th class="print-ordinal">#</th><th>التاريخ</th><th>رقم المرجع / السند</th><th>البيان والشرح التفصيلي</th
      ><th>مدين (+)</th><th>دائن (-)</th><th>الرصيد التراكمي</th></tr></thead>
    <tbody>
      <tr><td class="print-ordinal">#</td><td>${formatShortDate(dateFrom)}</td><td>رصيد افتتاحي</td>
        <td>الرصيد الافتتاحي ما قبل بداية الفترة المحددة</td><td>-</td><td>-</td>
        <td class="num">${moneyText(openingBalance)}</td></tr>
      ${rows.map((row, index) => {
        const memo = memoOf(row)
        return html`<tr><td class="print-ordinal">${index + 1}</td><td>${formatShortDate(row.date)}</td>
          <td><bdi>${bidiWithCodes(row.entry_number || '-')}</bdi></td>
          <td>${bidiWithCodes(row.description || '-')}${memo && html`<br><small>${bidiWithCodes(memo)}</small>`}</td>
          <td class="num">${amountOrDash(row.debit)}</td><td class="num">${amountOrDash(row.credit)}</td>
          <td class="num">${moneyText(row.running_balance)}</td></tr>`
      })}
      ${
        rows.length === 0 &&
        html`<tr><td colspan="7" class="print-empty">لا توجد حركات مالية مسجلة في هذه الفترة المحددة</td></tr>`
      }
    </tbody>
    <tfoot><tr><td colspan="4">إجمالي حركات الفترة والرصيد الختامي</td><td class="num">${moneyText(totalDebit)}</td>
      <td class="num">${moneyText(totalCredit)}</td><td>${full}</td></tr></tfoot>
  </table>`
}

const CSS = `
@page { margin: 12mm 10mm 15mm; @bottom-right { content: "VUVIDAZUR AZE — كشف حساب معتمد"; font-size: 9pt; } @bottom-left { font-size: 9pt; } }
.statement-party { display: flex; justify-content: space-between; gap: 12px; margin-bottom: 12px; padding: 8px 10px; border: 1px solid #d1d5db; border-radius: 6px; break-inside: avoid; }
.statement-party > :last-child { text-align: left; }
.statement-party b { display: block; font-size: 14px; }
.success, .success b { color: #15803d; }
.warning, .warning b { color: #b45309; }
.danger b { color: #b91c1c; }
.quiet { color: #6b7280; }
`

export const members = addMembers({ buildPrintablePartnerActivityHtml, printPartnerAccountActivity })
