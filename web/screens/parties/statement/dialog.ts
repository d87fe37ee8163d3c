/** The dialog with the account statement of a customer, supplier or employee. */
import type { Account } from '../../../../src/ledger/chart/accounts.ts'
import type { GeneralLedgerResult } from '../../../../src/ledger/journal/generalLedger.ts'
import { formatShortDate, moneyText } from '../../../engines/index.ts'
import { amountCell, badge, figureCard, queryOf, textWithNote } from '../../../frame/index.ts'
import {
  act,
  bidi,
  callApi,
  callMember,
  callOnClick,
  cancelButton,
  closeModal,
  DATE_INPUT,
  type Html,
  html,
  icon,
  latest,
  modalHeader,
  notice,
  openModal,
  renderTable,
  showToast,
  statusCard,
} from '../../../kit/index.ts'
import { yearTitle } from '../../../shell/fiscalYear.ts'
import { addMembers, erpModules } from '../../../shell/modules.ts'
import { currentScreen } from '../../../shell/routes.ts'
import { withRight } from '../../../shell/session.ts'
import { daysOutsideYear, outsideYearNotice } from '../../fiscal/outsideYear.ts'
import {
  describeBalance,
  memoOf,
  notCarriedOverWarning,
  PARTNERS,
  type PartnerType,
  type Statement,
  statementOf,
} from './account.ts'

declare module '../../../kit/act.ts' {
  interface ErpModules {
    /** The statement that was loaded last, for printing. */
    _currentActivityReportData?: Statement | null
  }
}

/** Markup passes a missing account id as text. */
const isMissing = (id: string | null | undefined): boolean => !id || id === 'null' || id === 'undefined'

/** Ignores the answers to earlier calls. */
async function openPartnerAccountActivityModal(
  partnerType: PartnerType,
  partnerId: string,
  accountId: string | null,
  partnerName = '',
  dateFrom = '',
  dateTo = '',
): Promise<void> {
  const isLatest = latest(openPartnerAccountActivityModal, document.getElementById('modal-container'))
  const fail = (message: string) => isLatest() && showToast(message, 'error')
  let account: { id: string; code?: string; name_ar?: string } = { id: accountId ?? '' }
  if (isMissing(accountId)) {
    const { path } = PARTNERS[partnerType] ?? {}
    const found = path ? await callApi<Account>('GET', `tenant/${path}/${partnerId}/account`) : null
    if (!found?.ok || !found.data)
      return void fail((found && !found.ok && found.message) || 'تعذر جلب الحساب المالي المرتبط.')
    account = found.data
  }
  const query = queryOf({ accountId: account.id, dateFrom, dateTo })
  const answer = await callApi<GeneralLedgerResult>('GET', `tenant/general-ledger${query}`)
  if (!isLatest()) return
  if (!answer.ok) return void fail(answer.message || 'تعذر تحميل كشف حركة الحساب.')
  const name = partnerName || account.name_ar || ''
  const asked = { partnerType, partnerId, partnerName: name, dateFrom, dateTo }
  const statement = statementOf(asked, account, answer.data)
  erpModules._currentActivityReportData = statement
  show(statement)
}

function show(statement: Statement): void {
  const { partnerType, partnerName, account, year, rows } = statement
  const { status, tone, full } = describeBalance(statement)
  const notCarriedOver = notCarriedOverWarning(statement)
  const outsideNotice = outsideYearNotice(year, statement)
  void openModal(
    html`${modalHeader({
      title: `كشف حركة الحساب المالي: ${partnerName || account.name_ar}`,
      icon: 'reports',
      note: 'عرض تفصيلي لجميع القيود المرحلة، الفواتير، وسندات القبض والصرف والرصيد التراكمي المتحرك.',
    })}
      <div class="modal-body">
        <div class="invoice-marks">
          ${badge(PARTNERS[partnerType].role, 'info')}
          ${badge(`كود الحساب: ${account.code}`, 'quiet')}
          ${badge(status || 'رصيد متزن (0.00)', tone)}
          ${year && badge(yearTitle(year), 'quiet')}
          <span class="toolbar-gap"></span>
          <button type="button" class="btn btn-sm" title="فتح شاشة الأستاذ العام الكاملة لهذا الحساب"
            ${act('click', openGeneralLedgerForAccount, account.id)}>${icon('document')}فتح في الأستاذ العام</button>
          <button type="button" class="btn btn-sm" title="معاينة وطباعة كشف الحساب بصيغة PDF"
            ${callOnClick('printPartnerAccountActivity')}>${icon('print')}طباعة ومعاينة PDF</button>
        </div>
        ${dateBar(statement)}
        ${outsideNotice} ${notCarriedOver && notice('warning', 'warning', bidi(notCarriedOver))}
        ${daysOutsideYear(year, statement) !== 'all' && figures(statement)}
        ${
          rows.length > 0
            ? html`<div class="table-wrap" id="partner-act-rows"></div>`
            : !outsideNotice &&
              statusCard({
                state: 'empty',
                title: 'لا توجد حركات مالية مسجلة في هذه الفترة',
                text: 'لم يتم تسجيل أي فواتير أو سندات قبض أو صرف أو قيود يومية لهذا الحساب خلال نطاق التواريخ المحدد.',
              })
        }
      </div>
      <footer class="modal-footer">
        <span class="toolbar-gap text-soft">كود الحساب: <bdi>${account.code}</bdi> | الرصيد الحالي: ${full}</span>
        ${cancelButton('إغلاق')}
      </footer>`,
    'modal-xl',
  )
  const place = document.getElementById('partner-act-rows')
  if (place) drawRows(place, statement)
}

function dateBar({ partnerType, partnerId, partnerName, account, dateFrom, dateTo, rows }: Statement): Html {
  const again = [partnerType, partnerId, account.id, partnerName] as const
  return html`<form class="toolbar" role="search" ${act('submit', filterPartnerAccountActivity, ...again)}>
    <label class="inline-field" for="partner-act-from">من تاريخ:
      <input ${DATE_INPUT} id="partner-act-from" value="${dateFrom}"></label>
    <label class="inline-field" for="partner-act-to">إلى تاريخ:
      <input ${DATE_INPUT} id="partner-act-to" value="${dateTo}"></label>
    <button class="btn">${icon('search')}تصفية</button>
    <button type="button" class="btn btn-quiet" ${callOnClick('openPartnerAccountActivityModal', ...again)}>عرض كامل المدة</button>
    <span class="toolbar-gap"></span>
    <span class="text-soft">عدد الحركات: <b>${rows.length}</b> حركة</span>
  </form>`
}

function filterPartnerAccountActivity(
  type: PartnerType,
  id: string,
  accountId: string,
  name: string,
): Promise<void> {
  const date = (end: 'from' | 'to') =>
    (document.getElementById(`partner-act-${end}`) as HTMLInputElement | null)?.value ?? ''
  return openPartnerAccountActivityModal(type, id, accountId, name, date('from'), date('to'))
}

function figures(statement: Statement): Html {
  const { openingBalance, totalDebit, totalCredit, netMovement } = statement
  const { title, shown, full } = describeBalance(statement)
  return html`<div class="figures figures-row invoice-figures">
    ${figureCard('الرصيد الافتتاحي', moneyText(openingBalance), 'قبل بداية الفترة المحددة')}
    ${figureCard('إجمالي المدين (+)', moneyText(totalDebit), 'حركات المدين للفترة', 'text-success')}
    ${figureCard('إجمالي الدائن (-)', moneyText(totalCredit), 'حركات الدائن للفترة', 'text-warning')}
    ${figureCard(
      'صافي حركة الفترة',
      moneyText(netMovement),
      'الفرق بين المدين والدائن',
      netMovement < 0 ? 'text-danger' : 'text-success',
    )}
    ${figureCard(title, shown, full)}
  </div>`
}

const movement = (row: Statement['rows'][number]): Html => html`<tr>
  <td class="nowrap">${formatShortDate(row.date)}</td>
  <td>${row.entry_number ? badge(row.entry_number, 'quiet') : '-'}</td>
  <td>${textWithNote(row.description || '-', memoOf(row) || null)}</td>
  ${amountCell(row.debit, 'text-success')}${amountCell(row.credit, 'text-warning')}
  <td class="num strong">${moneyText(row.running_balance)}</td>
</tr>`

const drawRows = (place: Element, { rows }: Statement): void =>
  renderTable(place, {
    rows,
    drawRow: movement,
    drawTable: (first) => html`<table class="table">
      <thead><tr><th>التاريخ</th><th>رقم المرجع / السند</th><th>البيان والشرح</th><th class="num">مدين (+)</th
        ><th class="num">دائن (-)</th><th class="num">الرصيد التراكمي</th></tr></thead>
      <tbody>${first.map(movement)}</tbody>
    </table>`,
  })

/** Leaves the dialog for the accounting workspace, unless the user wants to keep unsaved input. */
async function openGeneralLedgerForAccount(accountId: string): Promise<void> {
  if (!closeModal()) return
  erpModules._targetGlAccountId = accountId
  if (currentScreen()?.route === 'accounting') await callMember('switchAccTab', 'ledger', { accountId })
  else location.hash = '#/accounting'
}

export const members = addMembers(
  withRight(['accounting.report.view', 'accounting.account.view'], {
    openPartnerAccountActivityModal,
    filterPartnerAccountActivity,
    openGeneralLedgerForAccount,
  }),
)
