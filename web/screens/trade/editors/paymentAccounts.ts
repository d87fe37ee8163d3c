/** The cash boxes and bank accounts that take or make payments, and how they follow the payment method. */
import { findPaymentMethod } from '../../../../core/paymentMethods.ts'
import type { Account } from '../../../../src/ledger/chart/accounts.ts'
import { moneyText } from '../../../engines/index.ts'
import { type Html, html, loadRows, plainBidi } from '../../../kit/index.ts'
import { addMembers } from '../../../shell/modules.ts'

type Row = Pick<Account, 'id' | 'code' | 'name_ar'> & Partial<Account>

const isOff = (flag: unknown): boolean => flag === 0 || flag === false
const isOn = (flag: unknown): boolean => flag === 1 || flag === true

/**
 * The accounts below the group of cash and cash equivalents. Charts without that group are matched by category and
 * code.
 */
export function getEligiblePaymentAccounts(accounts: unknown): Row[] {
  if (!Array.isArray(accounts)) return []
  const rows = [...new Map((accounts as Row[]).map((row) => [row.id, row])).values()]
  const isAsset = ({ type }: Row) => !type || type === 'ASSET'
  const root = rows.find(
    (row) => (row.code === '121' || row.name_ar?.includes('النقدية وما في حكمها')) && isAsset(row),
  )
  const below = descendantsOf(root?.id, rows)
  const isMoney = ({ id, category, code }: Row) =>
    below.size > 0
      ? below.has(id)
      : ['CASH', 'BANK'].includes(category ?? '') || ['1010', '1020'].includes(code) || code.startsWith('121')
  return rows.filter(
    (row) =>
      isAsset(row) &&
      row.id !== root?.id &&
      row.code !== '121' &&
      !isOff(row.is_active) &&
      !isOff(row.is_posting) &&
      !isOn(row.is_parent) &&
      isMoney(row),
  )
}

function descendantsOf(id: string | undefined, rows: readonly Row[]): Set<string> {
  const found = new Set<string>()
  const open = id ? [id] : []
  for (const parent of open) {
    for (const { id: child, parent_id } of rows) {
      if (parent_id !== parent || found.has(child)) continue
      found.add(child)
      open.push(child)
    }
  }
  return found
}

/** The accounts that the server offers; if it offers none, they are picked from the chart. */
export async function loadPaymentAccounts(): Promise<Row[]> {
  const offered = await loadRows<Row>('accounts/payment-eligible')
  return offered.length > 0 ? offered : getEligiblePaymentAccounts(await loadRows<Row>('accounts'))
}

const BANK_CODES = /^(1020$|121004|121005|121006|1211)/

/** "كاش" only at the beginning, because "فودافون كاش" is a wallet. */
const CASH_NAMES = /خزي?ن[ةه]|صندوق|عهد[ةه]|نقدي|درج|كاشير|^كاش/

/** The kind of an account that could be a bank or a cash box, such as "CIB". It fits every method. */
const EITHER = ''

function kindOf({ category, code, name_ar }: Row): 'BANK' | 'CASH' | typeof EITHER {
  if (category === 'BANK' || BANK_CODES.test(code) || name_ar?.includes('بنك')) return 'BANK'
  return category === 'CASH' || code === '1010' || CASH_NAMES.test(name_ar) ? 'CASH' : EITHER
}

export const paymentAccountOptions = (accounts: readonly Row[]): Html =>
  html`${accounts.map((account) => {
    const { id, code, name_ar, balance } = account
    const figures = balance === undefined ? '' : ` (الرصيد: ${moneyText(balance)})`
    return html`<option value="${id}" data-kind="${kindOf(account)}">${plainBidi(`${code} - ${name_ar}${figures}`)}</option>`
  })}`

const ACCOUNT_NAME_PATTERNS = {
  BANK: /بنك|1020/,
  CASH: /خزينة|صندوق|عهدة|1010|121000/,
}

/**
 * Chooses the first account that fits the payment method. A fitting choice stays, and so does any choice if no account
 * fits.
 */
export function onPaymentMethodChange(method: HTMLSelectElement | null, accountsId = 'pmt-account-id'): void {
  const list = document.getElementById(accountsId) as HTMLSelectElement | null
  if (!list) return
  const kind = findPaymentMethod(method?.value)?.account ?? 'CASH'
  const fitting = [...list.selectedOptions, ...list.options].find(
    ({ value, text, dataset }) => value && (dataset.kind === kind || ACCOUNT_NAME_PATTERNS[kind].test(text)),
  )
  if (fitting) list.value = fitting.value
}

/** The payment method follows the account too. A cheque fits both kinds of account, so it stays. */
function onPaymentAccountChange(method: HTMLSelectElement, accounts: HTMLSelectElement): void {
  const kind = accounts.selectedOptions[0]?.dataset.kind
  if (kind === 'BANK' && method.value === 'CASH') method.value = 'BANK'
  if (kind === 'CASH' && method.value === 'BANK') method.value = 'CASH'
}

/** Keeps payment method and account consistent when either changes. */
export function pairPaymentFields(method: HTMLSelectElement, accountsId = 'pmt-account-id'): void {
  const accounts = document.getElementById(accountsId) as HTMLSelectElement
  method.addEventListener('change', () => {
    if (accounts.selectedOptions[0]?.dataset.kind !== EITHER) onPaymentMethodChange(method, accountsId)
  })
  accounts.addEventListener('change', () => onPaymentAccountChange(method, accounts))
}

export const members = addMembers({ getEligiblePaymentAccounts, onPaymentMethodChange })
