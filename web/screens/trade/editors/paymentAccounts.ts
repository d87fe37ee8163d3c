/** The cash boxes and bank accounts that take or make payments, and how they follow the payment method. */
import { fitsPaymentMethod } from '../../../../core/paymentMethods.ts'
import type { Account } from '../../../../src/ledger/chart/accounts.ts'
import type { OfferedPaymentAccount } from '../../../../src/ledger/chart/paymentAccounts.ts'
import { moneyText } from '../../../engines/index.ts'
import { type Html, html, loadRows, plainBidi } from '../../../kit/index.ts'
import { addMembers } from '../../../shell/modules.ts'

type Row = Pick<Account, 'id' | 'code' | 'name_ar'> & Partial<OfferedPaymentAccount>

const isOff = (flag: unknown): boolean => flag === 0 || flag === false
const isOn = (flag: unknown): boolean => flag === 1 || flag === true

const isAsset = ({ type }: Row): boolean => !type || type === 'ASSET'

/** The group of cash and cash equivalents. */
const findMoneyGroup = (rows: readonly Row[]): Row | undefined =>
  rows.find(({ known_as, code }) => (known_as ?? code) === '121') ??
  rows.find((row) => row.name_ar?.includes('النقدية وما في حكمها') && isAsset(row))

/** Whether accounts below this one are cash boxes or bank accounts. */
export function holdsMoney(account: Row | null | undefined, accounts: readonly Row[]): boolean {
  const group = findMoneyGroup(accounts)
  if (!account || !group) return false
  return account.id === group.id || descendantsOf(group.id, accounts).has(account.id)
}

/**
 * The accounts below the group of cash and cash equivalents. Charts without that group are matched by category and
 * code.
 */
export function getEligiblePaymentAccounts(accounts: unknown): Row[] {
  if (!Array.isArray(accounts)) return []
  const rows = [...new Map((accounts as Row[]).map((row) => [row.id, row])).values()]
  const group = findMoneyGroup(rows)
  const below = descendantsOf(group?.id, rows)
  const isMoney = ({ id, category, code }: Row) =>
    below.size > 0
      ? below.has(id)
      : ['CASH', 'BANK'].includes(category ?? '') || ['1010', '1020'].includes(code) || code.startsWith('121')
  return rows.filter(
    (row) =>
      isAsset(row) &&
      row.id !== group?.id &&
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

export const paymentAccountOptions = (accounts: readonly Row[]): Html =>
  html`${accounts.map((account) => {
    const { id, code, name_ar, category, balance, proposed_for = [] } = account
    const figures = balance === undefined ? '' : ` (الرصيد: ${moneyText(balance)})`
    return html`<option value="${id}" data-kind="${category}" data-proposed-for="${proposed_for.join(' ')}">${plainBidi(`${code} - ${name_ar}${figures}`)}</option>`
  })}`

/**
 * Proposes the usual account for the payment method. An account that the user has chosen stays if it fits, and so does any
 * account if none fits.
 */
export function onPaymentMethodChange(method: HTMLSelectElement | null, accountsId = 'pmt-account-id'): void {
  const list = document.getElementById(accountsId) as HTMLSelectElement | null
  if (!list) return
  const id = method?.value || 'CASH'
  const fitting = [...list.options].filter(
    ({ value, dataset }) => value && fitsPaymentMethod(dataset.kind, id),
  )
  const { proposed = list.options[0]?.value } = list.dataset
  if (list.value !== proposed && fitting.some(({ selected }) => selected)) return
  const isProposed = ({ dataset }: HTMLOptionElement) => dataset.proposedFor?.split(' ').includes(id)
  list.value = (fitting.find(isProposed) ?? fitting[0])?.value ?? list.value
  list.dataset.proposed = list.value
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
  method.addEventListener('change', () => onPaymentMethodChange(method, accountsId))
  accounts.addEventListener('change', () => onPaymentAccountChange(method, accounts))
}

export const members = addMembers({ getEligiblePaymentAccounts, onPaymentMethodChange })
