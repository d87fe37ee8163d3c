/** Dialog with the accounts behind a line of a statement, linked to their ledgers. */
import { SECTIONS } from '../../../../core/statements.ts'
import type {
  BalanceAccount,
  BalanceSheet,
  IncomeAccount,
  IncomeStatement,
} from '../../../../src/reports/types.ts'
import { moneyText } from '../../../engines/index.ts'
import { badge } from '../../../frame/index.ts'
import {
  callOnClick,
  cancelButton,
  type Html,
  html,
  icon,
  modalHeader,
  openModal,
  showToast,
} from '../../../kit/index.ts'
import { addMembers, erpModules } from '../../../shell/modules.ts'
import { lineOf } from './parts.ts'

type StatementTab = 'pnl' | 'balance-sheet'
type Accounts = readonly (IncomeAccount | BalanceAccount)[]

function accountsOf(tab: StatementTab, key: string): Accounts {
  if (tab === 'pnl') {
    const statement = erpModules._currentIncomeStatement as IncomeStatement | null | undefined
    return statement?.sections.find((line) => line.key === key)?.accounts ?? []
  }
  const sheet = erpModules._currentBalanceSheet as BalanceSheet | null | undefined
  const section = SECTIONS.find((one) => one.key === key.trim().toUpperCase())
  return (sheet && section && lineOf(sheet, section.group, section.line)?.accounts) ?? []
}

/** Uses the statement that is already loaded. */
export function openLineItemDrilldownModal(tab: StatementTab, key: string, label: string): void {
  const accounts = accountsOf(tab, key)
  if (accounts.length === 0) showToast('لا توجد حسابات فرعية مساهمة في هذا البند.', 'warning')
  else
    void openModal(
      html`${modalHeader({ title: 'استعراض الحسابات التفصيلية المساهمة', icon: 'search', note: label })}
      <div class="modal-body"><div class="table-wrap"><table class="table">
        <thead><tr><th>كود الحساب</th><th>اسم الحساب</th><th>النوع</th><th>الطبيعة</th><th class="num">حركة مدين</th><th class="num">حركة دائن</th
          ><th class="num">المساهمة الصافية</th><th>دفتر الأستاذ</th></tr></thead>
        <tbody>${accounts.map((account) => accountRow(account, tab, key, label))}</tbody></table></div></div>
      <footer class="modal-footer">${cancelButton('إغلاق النافذة')}</footer>`,
      'modal-xl',
    )
}

function accountRow(account: Accounts[number], tab: StatementTab, key: string, label: string): Html {
  const [debit, credit, share] =
    'net_amount' in account
      ? [account.period_debit, account.period_credit, account.net_amount]
      : [account.closing_debit, account.closing_credit, account.balance]
  return html`<tr><td class="code">${account.code}</td><td>${account.name_ar || account.name}</td><td>${badge(account.type, 'info')}</td>
    <td>${account.normal_balance === 'DEBIT' ? badge('مدين', 'info') : badge('دائن', 'success')}</td>
    <td class="num text-success">${moneyText(debit)}</td><td class="num text-danger">${moneyText(credit)}</td><td class="num strong">${moneyText(share)}</td>
    <td><button type="button" class="btn btn-sm" ${callOnClick('openAccountLedgerFromReport', account.id, tab, key, label)}>${icon('document')}كشف أستاذ</button></td></tr>`
}

/** Reopens the line from which the user went to a ledger. */
export function openPendingLine(tab: StatementTab): void {
  const line = erpModules._pendingReportLine
  erpModules._pendingReportLine = null
  if (line) openLineItemDrilldownModal(tab, line.itemKey, line.itemLabel)
}

export const members = addMembers({ openLineItemDrilldownModal })
