/** Finds the accounts to which stock movements are booked. */
import { textOf } from '../../../core/text.ts'
import { settings } from '../../company/settings.ts'
import { db } from '../../db/connections.ts'
import { findOwned } from '../../db/owned.ts'
import { updateRow } from '../../db/rows.ts'
import { Refusal } from '../../http/refusal.ts'
import {
  type Account,
  getAccount,
  getKnownAccount,
  insertAccount,
  KNOWN_CODE,
  LEGACY_ACCOUNT_CODE_MAP,
} from '../../ledger/chart/accounts.ts'
import { ensureAccount } from '../../ledger/chart/guaranteed.ts'
import type { GuaranteedCode } from '../../ledger/chart/guaranteedChart.ts'
import type { Warehouse } from '../warehouses/warehouses.ts'

const OFFSET_SETTINGS = [
  'inventory_addition_offset_account_id',
  'inventory_addition_account_code',
  'inventory_offset_account_id',
]

/** Code of the group account for all inventory accounts. */
export const INVENTORY = '123'

/** Codes of the accounts for count losses and gains. The first one that exists is used. */
export const COUNT_LOSS_ACCOUNTS = ['311005', '341000', '5030', '524001', '311']
export const COUNT_GAIN_ACCOUNTS = ['421000', '421', '4200', '311005']

/** Active accounts that accept entries. */
export function postingAccounts(companyId: string, where: string, value: string): Account[] {
  return db.all<Account>(
    `SELECT account.* FROM accounts account LEFT JOIN accounts parent ON parent.id = account.parent_id
     WHERE account.company_id = ? AND account.is_posting = 1 AND account.is_active = 1 AND (${where})
     ORDER BY account.code`,
    companyId,
    value,
  )
}

/** The account set in the first of these settings that is not empty, by its id or code. */
export function chosenAccount(companyId: string, keys: readonly string[]): Account | undefined {
  const named = Object.values(settings.read(companyId, keys)).map(textOf).find(Boolean)
  return named ? postingAccounts(companyId, '? IN (account.id, account.code)', named)[0] : undefined
}

/**
 * The first of these accounts that is no group, even if it is deactivated; else the first successor of an account with an
 * old code.
 */
export function getPostingAcc(companyId: string, codes: readonly string[]): Account | undefined {
  const successors = codes.flatMap((code) => LEGACY_ACCOUNT_CODE_MAP.get(code) ?? [])
  return db.get<Account>(
    `SELECT account.* FROM json_each(?) wanted JOIN accounts account ON ${KNOWN_CODE('account')} = wanted.value
     WHERE account.company_id = ? AND account.is_posting = 1 ORDER BY wanted.key LIMIT 1`,
    JSON.stringify([...codes, ...successors]),
    companyId,
  )
}

/**
 * The account credited for received goods that are not opening stock. If none is set up and `guaranteed` names an
 * account of the standard chart, that one is created.
 */
export function requireOffsetAccount(
  companyId: string,
  codes: readonly string[],
  guaranteed?: GuaranteedCode,
): Account {
  const account = chosenAccount(companyId, OFFSET_SETTINGS) ?? getPostingAcc(companyId, codes)
  if (account) return account
  if (guaranteed) return ensureAccount(companyId, guaranteed)
  throw new Refusal('تعذر العثور على الحساب المقابل المعتمد لإضافات المخزون المتكررة بدليل الحسابات.')
}

/**
 * The inventory account of a warehouse: the linked one, or an account with the warehouse's name, which is then linked.
 * Otherwise the company's first inventory account, which is created if there is none.
 */
export function resolveWarehouseAccount(companyId: string, warehouseId: string | null): Account | undefined {
  const warehouse = findOwned<Warehouse>('warehouses', companyId, warehouseId)
  if (!warehouse) return undefined
  const account = getAccount(companyId, warehouse.account_id)
  if (account) return account
  const namesake = accountNamed(warehouse)
  if (namesake) updateRow('warehouses', warehouse.id, { account_id: namesake.id })
  return namesake ?? firstInventoryAccount(companyId) ?? makeInventoryAccount(companyId)
}

const accountNamed = ({ company_id, name }: Warehouse): Account | undefined =>
  db.get<Account>(
    `SELECT account.* FROM accounts account JOIN accounts parent ON parent.id = account.parent_id
     WHERE account.company_id = ? AND ${KNOWN_CODE('parent')} = ? AND ? IN (account.name_ar, account.name_en)`,
    company_id,
    INVENTORY,
    name,
  )

const firstInventoryAccount = (companyId: string): Account | undefined =>
  db.get<Account>(
    `SELECT * FROM accounts WHERE company_id = ? AND ${KNOWN_CODE('accounts')} GLOB ? AND is_posting = 1
     ORDER BY code LIMIT 1`,
    companyId,
    `${INVENTORY}*`,
  )

const makeInventoryAccount = (companyId: string): Account =>
  insertAccount(companyId, {
    code: '123000',
    name_ar: 'المستودع الرئيسي',
    name_en: 'Main Warehouse',
    type: 'ASSET',
    category: 'CURRENT_ASSET',
    parent_id: getKnownAccount(companyId, INVENTORY)?.id,
    is_system: 0,
  })
