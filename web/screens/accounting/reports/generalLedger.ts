/** The general ledger: the entries of an account with its running balance. */
import type { GeneralLedgerResult, GeneralLedgerRow } from '../../../../src/ledger/journal/generalLedger.ts'
import {
  type ColumnDescriptor,
  exportTable,
  getLocalToday,
  moneyText,
  printTable,
} from '../../../engines/index.ts'
import {
  amountCell,
  amountOrDash,
  EXPORT_TOOL,
  figureCard,
  formatReferenceType,
  type Period,
  PRINT_TOOL,
  periodFields,
  queryOf,
  REFRESH_TOOL,
  readPeriod,
  toolButton,
  triggerGlobalRefresh,
} from '../../../frame/index.ts'
import {
  act,
  callApi,
  callMember,
  callOnClick,
  closeModal,
  createPicker,
  failureCard,
  type Html,
  hasMember,
  html,
  icon,
  latest,
  render,
  renderTable,
  showToast,
  statusCard,
} from '../../../kit/index.ts'
import { addMembers, erpModules } from '../../../shell/modules.ts'
import { daysOutsideYear, hasDaysToPrint, outsideYearNotice } from '../../fiscal/outsideYear.ts'
import { accountOption } from '../accountSearch.ts'
import { dateRange } from './dateRange.ts'
import { type ReturnContext, returnBanner } from './returnToReport.ts'

interface LedgerState extends Period {
  accountId: string | null
  /** Set by the report that opened the ledger. "ALL" for all years, empty for the active one. */
  fiscalYearId: string
}

declare module '../../../kit/act.ts' {
  interface ErpModules {
    /** The selection in the ledger. Cleared when the fiscal year changes. */
    _glState?: LedgerState | null
    _glData?: GeneralLedgerResult | null
    _glAccounts?: GeneralLedgerResult['accounts'] | null
    /** The account to show when the workspace is drawn next. */
    _targetGlAccountId?: string | null
    _glReturnContext?: ReturnContext | null
  }
}

type AccountLedger = GeneralLedgerResult & { account: NonNullable<GeneralLedgerResult['account']> }

const EMPTY: LedgerState = { accountId: null, fiscalYearId: '', dateFrom: '', dateTo: '' }

const currentState = (): LedgerState => ({ ...EMPTY, ...erpModules._glState })

/** Loads and draws the ledger of the selected account, or of `targetAccountId`. */
export async function renderGeneralLedgerTab(view: HTMLElement, targetAccountId?: string): Promise<void> {
  const state = currentState()
  if (targetAccountId) state.accountId = targetAccountId
  erpModules._glState = state
  const isLatest = latest(view)
  const answer = await callApi<GeneralLedgerResult>('GET', `tenant/general-ledger${queryOf({ ...state })}`)
  if (!isLatest() || !view.isConnected) return
  if (!answer.ok) {
    Object.assign(erpModules, { _glData: null, _glAccounts: null })
    return render(
      view,
      html`${failureCard(answer, callOnClick('switchAccTab', 'ledger'), 'خطأ في تحميل دفتر الأستاذ:')}
      ${state.accountId && html`<button type="button" class="btn" ${act('click', clearGlAccount)}>اختيار حساب آخر</button>`}`,
    )
  }
  Object.assign(erpModules, { _glData: answer.data, _glAccounts: answer.data.accounts })
  draw(view, answer.data, state)
}

function draw(view: HTMLElement, data: GeneralLedgerResult, state: LedgerState): void {
  const { year, filters } = data
  const hasFigures = hasAccount(data) && daysOutsideYear(year, filters) !== 'all'
  render(
    view,
    html`${returnBanner(erpModules._glReturnContext)}
      ${hasAccount(data) && outsideYearNotice(year, filters)}
      ${hasFigures && summary(data)}
      <section class="card list">
        <form role="search" ${act('submit', filterGeneralLedger)}>
          <div class="toolbar">
            <div class="inline-field ledger-account">
              <label for="gl-account">اختر الحساب المالي:</label><input id="gl-account">
            </div>
            ${
              hasAccount(data) &&
              html`<button type="button" class="btn btn-quiet" title="إلغاء اختيار الحساب" aria-label="إلغاء اختيار الحساب"
                ${act('click', clearGlAccount)}>${icon('close')}</button>`
            }
            <span class="toolbar-gap"></span>
            ${toolButton({ ...EXPORT_TOOL, tooltip: 'تصدير كشف الأستاذ إلى إكسل' }, act('click', exportGeneralLedgerToExcel))}
            ${toolButton({ ...PRINT_TOOL, tooltip: 'طباعة كشف الحساب' }, act('click', printGeneralLedger))}
            ${toolButton(REFRESH_TOOL, act('click', triggerGlobalRefresh))}
          </div>
          <div class="toolbar">
            ${periodFields('gl', state, ['من تاريخ:', 'إلى تاريخ:'])}
            <button class="btn">${icon('search')}بحث</button>
            <button type="button" class="btn btn-quiet" ${act('click', resetGeneralLedgerFilter)}>إلغاء الفلترة</button>
          </div>
        </form>
        ${hasFigures && html`<div class="table-wrap"></div>`}
        ${!hasAccount(data) && invitation()}
      </section>`,
  )
  // The plain field drawn above, or the previous picker, which stays in place while the user is searching.
  const field = view.querySelector('#gl-account') as HTMLInputElement
  const typed = field.matches('.picker-input') && !field.validity.valid ? field.value : ''
  const input = placeAccountPicker(field.closest<HTMLElement>('.picker') ?? field, data)
  if (typed) resumeSearch(input, typed)
  if (hasFigures) drawTable(view.querySelector('.table-wrap') as Element, data)
}

const hasAccount = (data: GeneralLedgerResult | null | undefined): data is AccountLedger =>
  Boolean(data?.account)

const invitation = (): Html =>
  statusCard({
    state: 'empty',
    title: 'يرجى اختيار حساب مالي',
    text: 'اختر حساباً من القائمة المنسدلة أعلاه لعرض دفتر الأستاذ العام وحركات اليومية والرصيد التراكمي.',
  })

/** Continues a search that was typed while the ledger was loading. */
function resumeSearch(input: HTMLInputElement, typed: string): void {
  input.value = typed
  input.dispatchEvent(new Event('input', { bubbles: true }))
}

/** Replaces a field by a new account picker and keeps the focus. */
function placeAccountPicker(field: HTMLElement, data: GeneralLedgerResult): HTMLInputElement {
  const hadFocus = field.contains(document.activeElement)
  const { element } = accountPicker(data)
  const input = element.querySelector('input') as HTMLInputElement
  // An abandoned search shows the current account again.
  const restoreAccount = () => {
    if (!data.account || input.validity.valid) return
    input.setCustomValidity('')
    placeAccountPicker(element, data)
  }
  element.addEventListener('focusout', restoreAccount)
  element.addEventListener('keydown', ({ key }) => key === 'Escape' && restoreAccount())
  field.replaceWith(element)
  if (!hadFocus) return input
  input.focus()
  // Selected, so that typing replaces the account.
  input.select()
  return input
}

function accountPicker({ accounts, account, year, filters }: GeneralLedgerResult) {
  const hasBalances = daysOutsideYear(year, filters) !== 'all'
  const chosen = accounts.find(({ id }) => id === account?.id)
  return createPicker({
    id: 'gl-account',
    placeholder: '-- اضغط للاختيار أو ابحث بالرقم أو الاسم --',
    noMatchText: 'لا توجد حسابات مطابقة للبحث.',
    rows: accounts,
    show: (row) => accountOption(hasBalances ? row : { ...row, balance_text: '' }),
    takesFirst: true,
    chosen,
    // A group opened from a report is not among the choices, but is shown as the current account.
    stored: account && { id: account.id, name: `${account.code} — ${account.name_ar}` },
    onChoose: (row) => row && onGlAccountChange(row.id),
  })
}

/**
 * Shows the ledger of a chosen account at once, with the dates entered so far. `onChoose` ignores the empty
 * choice while the user searches, so that the old ledger stays.
 */
function onGlAccountChange(accountId: string | null): unknown {
  const form = document.getElementById('gl-account')?.closest('form')
  const period = form ? readPeriod(form, 'gl') : {}
  erpModules._glState = { ...currentState(), ...period, accountId }
  // If the dates are invalid, the user corrects them and submits the form.
  return period && callMember('switchAccTab', 'ledger')
}

/** Deselects the account and moves the focus to the search field. */
function clearGlAccount(): unknown {
  document.getElementById('gl-account')?.focus()
  return onGlAccountChange(null)
}

const DEBIT_SIDE = 'مدين'
const CREDIT_SIDE = 'دائن'

/** The account's normal side, or the opposite one for a negative balance. */
function sideOf(amount: number, { account }: AccountLedger): string {
  return amount >= 0 === (account.normal_balance === 'DEBIT') ? DEBIT_SIDE : CREDIT_SIDE
}

function summary(data: AccountLedger): Html {
  const { openingBalance, totalPeriodDebit, totalPeriodCredit, netMovement, closingBalance } = data
  const ending = `${sideOf(closingBalance, data)} ${closingBalance >= 0 ? '✓' : '(شاذ)'}`
  return html`<div class="figures figures-row">
    ${figureCard('رصيد أول المدة المنقول', moneyText(openingBalance), sideOf(openingBalance, data))}
    ${figureCard('إجمالي حركات المدين (+)', moneyText(totalPeriodDebit), 'حركات مدينة بالفترة')}
    ${figureCard('إجمالي حركات الدائن (-)', moneyText(totalPeriodCredit), 'حركات دائنة بالفترة')}
    ${figureCard('صافي حركة الفترة', moneyText(netMovement), 'التغير الصافي خلال الفترة', netMovement < 0 && 'text-danger')}
    ${figureCard('رصيد آخر المدة النهائي', moneyText(closingBalance), ending, closingBalance < 0 && 'text-danger')}
  </div>`
}

function drawTable(place: Element, data: AccountLedger): void {
  const { rows, filters } = data
  renderTable(place, {
    rows,
    drawRow: ledgerRow,
    drawTable: (first) => html`<table class="table">
      <thead>
        <tr>
          <th>التاريخ</th><th>رقم القيد</th><th>نوع المرجع</th><th>البيان / الشرح</th>
          <th class="num">مدين (+)</th><th class="num">دائن (-)</th><th class="num">الرصيد التراكمي</th>
        </tr>
        <tr class="carried">
          <td colspan="4">رصيد أول المدة المنقول ${filters.dateFrom && html`(قبل تاريخ <bdi>${filters.dateFrom}</bdi>)`}</td>
          <td class="num">-</td><td class="num">-</td><td class="num">${moneyText(data.openingBalance)}</td>
        </tr>
      </thead>
      <tbody>${
        first.length > 0
          ? first.map(ledgerRow)
          : html`<tr><td class="table-empty" colspan="7">لا توجد حركات مسجلة على هذا الحساب خلال الفترة المحددة.</td></tr>`
      }</tbody>
      <tfoot>
        <tr class="total">
          <td colspan="4">إجمالي حركة الفترة والرصيد الختامي:</td>
          <td class="num">${moneyText(data.totalPeriodDebit)}</td>
          <td class="num">${moneyText(data.totalPeriodCredit)}</td>
          <td class="num">${moneyText(data.closingBalance)}</td>
        </tr>
      </tfoot>
    </table>`,
  })
}

const textOfLine = ({ memo, description }: GeneralLedgerRow): string => memo || description || '-'

const entryLink = ({ entry_id, entry_number }: GeneralLedgerRow): Html | string =>
  hasMember('openViewJournalEntryModal')
    ? html`<button type="button" class="link" ${callOnClick('openViewJournalEntryModal', entry_id)}>${entry_number}</button>`
    : entry_number

const ledgerRow = (line: GeneralLedgerRow): Html => html`<tr>
  <td class="code">${line.date}</td>
  <td class="code">${entryLink(line)}</td>
  <td>${formatReferenceType(line.reference_type)}</td>
  <td>${textOfLine(line)}</td>
  ${amountCell(line.debit)} ${amountCell(line.credit)}
  <td class="num">${moneyText(line.running_balance)}</td>
</tr>`

/** Applies the filters. An emptied search field deselects the account. */
function filterGeneralLedger({ currentTarget: form }: { currentTarget: HTMLElement }): unknown {
  const period = readPeriod(form, 'gl')
  if (!period) return undefined
  const { accountId, fiscalYearId } = currentState()
  const isEmptied = form.querySelector<HTMLInputElement>('#gl-account')?.value.trim() === ''
  erpModules._glState = { accountId: isEmptied ? null : accountId, fiscalYearId, ...period }
  return callMember('switchAccTab', 'ledger')
}

/** Shows the whole fiscal year again, for the same account. */
function resetGeneralLedgerFilter(): unknown {
  erpModules._glState = { ...EMPTY, accountId: currentState().accountId }
  return callMember('switchAccTab', 'ledger')
}

interface LedgerOptions extends Partial<Period> {
  fiscalYearId?: string
  returnContext?: ReturnContext | null
}

/** Opens the ledger of an account from any screen. Dates that are not given keep their values. */
export function openAccountLedger(accountId: string | null, options: LedgerOptions = {}): unknown {
  const { fiscalYearId, dateFrom, dateTo } = { ...currentState(), ...options }
  erpModules._glState = { accountId: accountId || null, fiscalYearId, dateFrom, dateTo }
  if (options.returnContext !== undefined) erpModules._glReturnContext = options.returnContext
  closeModal()
  if (document.getElementById('accounting-tab-content'))
    return callMember('switchAccTab', 'ledger', { accountId, dateFrom, dateTo })
  erpModules._targetGlAccountId = accountId || null
  location.hash = '#/accounting/ledger'
  return undefined
}

/** The ledger on screen. Tells the user if there is none, or none for the requested days. */
function loadedLedger(purpose: string): AccountLedger | undefined {
  const data = erpModules._glData
  if (hasAccount(data)) return hasDaysToPrint(data.year, data.filters) ? data : undefined
  showToast(`يرجى اختيار حساب مالي أولاً ${purpose} كشف الأستاذ العام.`, 'error')
  return undefined
}

type LedgerColumn = ColumnDescriptor<GeneralLedgerRow>

/** Prints show a dash instead of zero. Workbooks get the number. */
function reportColumns(labels: { memo: string; debit: string; credit: string }): LedgerColumn[] {
  const money = (key: 'debit' | 'credit' | 'running_balance', label: string): LedgerColumn => ({
    key,
    label,
    type: 'currency',
    numFmt: '#,##0.00',
    total: key !== 'running_balance',
    getValue: (line) => (key === 'running_balance' ? moneyText(line[key]) : amountOrDash(line[key])),
    getRawValue: (line) => line[key],
    formatTotal: (sum) => moneyText(sum),
  })
  return [
    { key: 'date', label: 'التاريخ' },
    { key: 'entry_number', label: 'رقم القيد' },
    {
      key: 'reference_type',
      label: 'نوع المرجع',
      getValue: ({ reference_type }) => formatReferenceType(reference_type),
    },
    { key: 'memo', label: labels.memo, getValue: textOfLine },
    money('debit', labels.debit),
    money('credit', labels.credit),
    money('running_balance', 'الرصيد التراكمي'),
  ]
}

export async function exportGeneralLedgerToExcel(): Promise<void> {
  const data = loadedLedger('لتصدير')
  if (!data) return
  const { code, name_ar } = data.account
  const parts = [
    ['رصيد أول المدة', data.openingBalance],
    ['إجمالي حركات المدين', data.totalPeriodDebit],
    ['إجمالي حركات الدائن', data.totalPeriodCredit],
    ['رصيد آخر المدة', data.closingBalance],
  ] as const
  await exportTable({
    filename: `دفتر_الأستاذ_${code}_${getLocalToday()}`,
    sheetName: 'الأستاذ العام',
    title: `دفتر الأستاذ العام — ${code} — ${name_ar}`,
    subtitle: parts.map(([label, amount]) => `${label}: ${moneyText(amount)}`).join(' | ') + dateRange(data),
    columns: reportColumns({ memo: 'البيان والشرح', debit: 'مدين (+)', credit: 'دائن (-)' }),
    data: data.rows,
  })
}

export function printGeneralLedger(): void {
  const data = loadedLedger('لطباعة')
  if (!data) return
  const { code, name_ar, category, type, normal_balance } = data.account
  printTable({
    title: `دفتر الأستاذ العام — ${code} / ${name_ar}`,
    subtitle: `طبيعة الحساب: ${normal_balance === 'DEBIT' ? 'مدين أصلي' : 'دائن أصلي'} | التصنيف: ${category || type}${dateRange(data)}`,
    columns: reportColumns({ memo: 'البيان', debit: DEBIT_SIDE, credit: CREDIT_SIDE }),
    data: data.rows,
    summaryCards: [
      { label: 'رصيد أول المدة', value: moneyText(data.openingBalance) },
      { label: 'إجمالي المدين', value: moneyText(data.totalPeriodDebit) },
      { label: 'إجمالي الدائن', value: moneyText(data.totalPeriodCredit) },
      { label: 'صافي حركة الفترة', value: moneyText(data.netMovement) },
      { label: 'رصيد آخر المدة', value: moneyText(data.closingBalance) },
    ],
    orientation: 'landscape',
  })
}

export const members = addMembers({
  renderGeneralLedgerTab,
  openAccountLedger,
  exportGeneralLedgerToExcel,
  printGeneralLedger,
})
