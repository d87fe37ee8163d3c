/**
 * Every customer, supplier, employee and warehouse, here called a holder, has an account of its own. `KINDS`
 * describes the differences between them, and `ensureAccount` supplies the groups above their accounts.
 */
import { numberOrZero } from '../../../core/numbers.ts'
import { db } from '../../db/connections.ts'
import { findOwned } from '../../db/owned.ts'
import { Refusal } from '../../http/refusal.ts'
import { onStartup } from '../../startup.ts'
import {
  type Account,
  getAccount,
  getKnownAccount,
  insertAccount,
  KNOWN_CODE,
  knownCode,
} from './accounts.ts'
import { forgetDeletedCode, generateNextSubAccountCode, rememberDeletedCode } from './codes.ts'
import { correctAccount, ensureAccount, isGuaranteed } from './guaranteed.ts'
import { POSTING } from './guaranteedChart.ts'
import { type Holder, KINDS, type Kind, type LinkedKind } from './holders.ts'
import { deleteUnused, OLD_INVENTORY, renumberOldInventory } from './inventoryAccounts.ts'

export type { Holder, LinkedKind }

/** A holder with everything that determines its account. */
interface AccountRequest {
  companyId: string
  kind: Kind
  holder: Holder
  /** Undefined if the holder has no name. */
  names: { name_ar: string; name_en: string } | undefined
  parent: Account
}

/**
 * Returns the account of a customer, supplier, employee or warehouse. Updates the linked account, or else
 * links one that is taken over, an unused one of the same name, or a new one. Undefined if the company has no
 * such holder.
 */
export function ensureLinkedAccount(
  companyId: string,
  kind: LinkedKind,
  idOrHolder: string | Holder,
): Account | undefined {
  const holder = readHolder(companyId, KINDS[kind].table, idOrHolder)
  if (!holder) return undefined
  const request = accountRequest(companyId, KINDS[kind], holder)
  const linked = linkedAccount(request)
  if (linked) return syncWithHolder(request, linked)
  return db.transaction(() => {
    const account = takenOverAccount(request) ?? accountWithSameName(request) ?? newAccount(request)
    link(request, account)
    return account
  })
}

/**
 * Stored values take precedence over those of the caller. `name_en` is not stored, so only the caller can
 * provide it.
 */
function readHolder(companyId: string, table: string, idOrHolder: string | Holder): Holder | undefined {
  const fromCaller = typeof idOrHolder === 'string' ? { id: idOrHolder } : idOrHolder
  const stored = findOwned<Holder>(table, companyId, fromCaller.id)
  if (!stored) return fromCaller === idOrHolder ? fromCaller : undefined
  return {
    ...stored,
    name: stored.name || fromCaller.name,
    name_en: fromCaller.name_en,
    sector: stored.sector || fromCaller.sector,
    supplier_type: stored.supplier_type || fromCaller.supplier_type,
  }
}

function accountRequest(companyId: string, kind: Kind, holder: Holder): AccountRequest {
  const name = holder.name?.trim() || [holder.first_name, holder.last_name].filter(Boolean).join(' ').trim()
  const [arabic, english] = kind.prefix ?? ['', '']
  const names = { name_ar: arabic + name, name_en: english + (holder.name_en?.trim() || name) }
  const parent = ensureAccount(companyId, kind.parentCode(holder))
  return { companyId, kind, holder, names: name ? names : undefined, parent }
}

function linkedAccount(request: AccountRequest): Account | undefined {
  const { companyId, kind, holder, parent } = request
  const account = getAccount(companyId, holder[kind.link])
  if (!account || isGuaranteed(knownCode(account)) || (kind.neverShared && isTaken(request, account)))
    return undefined
  return kind.takesOver ? renumberOldInventory(account, holder, parent.id) : account
}

function isTaken({ kind: { table, link }, holder }: AccountRequest, { id }: Account): boolean {
  return db.get(`SELECT 1 FROM ${table} WHERE ${link} = ? AND id <> ?`, id, holder.id ?? '') !== undefined
}

function syncWithHolder({ kind, holder, names, parent }: AccountRequest, account: Account): Account {
  const balance = numberOrZero(holder.balance)
  const hasNewBalance = holder.balance !== undefined && Math.abs(account.balance - balance) > 0.001
  const values: Record<Kind['syncedWithHolder'][number], Partial<Account> | undefined> = {
    name: account.name_ar === names?.name_ar ? undefined : names,
    parent: { parent_id: parent.id },
    posting: POSTING,
  }
  const newBalance = kind.balance && hasNewBalance ? { balance } : undefined
  const wanted: Partial<Account> = Object.assign(
    {},
    ...kind.syncedWithHolder.map((value) => values[value]),
    newBalance,
  )
  return correctAccount(account, wanted)
}

function takenOverAccount(request: AccountRequest): Account | undefined {
  const { companyId, kind, holder, parent } = request
  for (const code of kind.takesOver?.(holder) ?? []) {
    const account = getKnownAccount(companyId, code)
    if (!account || isTaken(request, account)) continue
    if (code === OLD_INVENTORY) return renumberOldInventory(account, holder, parent.id)
    return syncWithHolder(request, account)
  }
  return undefined
}

/** An unused posting account with the holder's name, preferably below the right parent. */
function accountWithSameName({
  companyId,
  kind,
  holder,
  names,
  parent,
}: AccountRequest): Account | undefined {
  if (!names) return undefined
  const { below = [], codes = '' } = kind.misplacedAccounts?.[parent.code] ?? {}
  const account = db.get<Account>(
    `SELECT account.* FROM accounts account LEFT JOIN accounts parent ON parent.id = account.parent_id
     WHERE account.company_id = ? AND account.name_ar = ?
       AND account.is_active = 1 AND account.is_posting = 1 AND account.is_parent = 0
       AND (parent.id = ? OR ${KNOWN_CODE('parent')} IN (SELECT value FROM json_each(?))
         OR ${KNOWN_CODE('account')} GLOB ?)
       AND ${KNOWN_CODE('account')} NOT IN (SELECT value FROM json_each(?))
       AND NOT EXISTS (SELECT 1 FROM ${kind.table} WHERE ${kind.link} = account.id AND id <> ?)
     ORDER BY parent.id = ? DESC, account.code LIMIT 1`,
    companyId,
    names.name_ar,
    parent.id,
    JSON.stringify(below),
    codes,
    JSON.stringify(kind.excluded ?? []),
    holder.id ?? '',
    parent.id,
  )
  if (!account) return undefined
  // An account that a user has added gets a known code of its group, so that the program recognises its
  // purpose.
  const known_as = account.known_as === '' ? `${knownCode(parent)}.` : account.known_as
  return correctAccount(account, { parent_id: parent.id, known_as })
}

function newAccount({ companyId, kind, holder, names, parent }: AccountRequest): Account {
  const [name_ar, name_en] = kind.unnamed
  const code = generateNextSubAccountCode(companyId, knownCode(parent))
  forgetDeletedCode(companyId, code)
  return insertAccount(companyId, {
    code,
    ...(names ?? { name_ar, name_en }),
    type: parent.type,
    category: parent.category,
    parent_id: parent.id,
    is_system: 0,
    balance: kind.balance ? numberOrZero(holder.balance) : 0,
    ...POSTING,
  })
}

function link({ companyId, kind: { table, link }, holder }: AccountRequest, { id }: Account): void {
  if (!holder.id) return
  db.run(`UPDATE ${table} SET ${link} = ? WHERE id = ? AND company_id = ?`, id, holder.id, companyId)
}

const ofKind = (kind: LinkedKind) => (companyId: string, idOrHolder: string | Holder) =>
  ensureLinkedAccount(companyId, kind, idOrHolder)

export const ensureCustomerAccount = ofKind('customer')
export const ensureSupplierAccount = ofKind('supplier')
export const ensureEmployeeAccount = ofKind('employee')
export const ensureWarehouseSubaccount = ofKind('warehouse')

export function ensureCustomerAdvanceAccount(companyId: string, idOrHolder: string | Holder): Account {
  const account = ensureLinkedAccount(companyId, 'advance', idOrHolder)
  if (!account) throw new Refusal('بيانات العميل غير موجودة.')
  return account
}

/**
 * Deletes the account of a holder whose row has just been deleted, and blocks its code for reuse. Keeps an
 * account that is still referenced, for instance by an entry. Returns the deleted account.
 */
export function dropLinkedAccount(companyId: string, accountId?: string | null): Account | undefined {
  const account = getAccount(companyId, accountId)
  if (!account || isGuaranteed(knownCode(account)) || knownCode(account) === OLD_INVENTORY) return undefined
  if (!deleteUnused(account)) return undefined
  // Codes of local customers are reused, lowest first.
  if (!account.code.startsWith('122000')) rememberDeletedCode(companyId, account.code)
  return account
}

/** The warehouse for documents that name none. */
export function defaultWarehouse<Warehouse = Holder & { id: string }>(
  companyId: string,
): Warehouse | undefined {
  return db.get<Warehouse>(
    'SELECT * FROM warehouses WHERE company_id = ? ORDER BY is_default IS 1 DESC, created_at, rowid LIMIT 1',
    companyId,
  )
}

/** The default warehouse with its account. Creates no warehouse if the company has none. */
export function ensureDefaultWarehouse(companyId: string): (Holder & { id: string }) | undefined {
  const warehouse = defaultWarehouse(companyId)
  return warehouse && { ...warehouse, account_id: ensureWarehouseSubaccount(companyId, warehouse.id)?.id }
}

/**
 * Gives every customer, supplier and warehouse without an account its own, in one company or in all. Each is
 * committed separately, so that the next start continues after an interruption.
 */
export function syncAllCustomerAndSupplierAccounts(companyId?: string) {
  return {
    customerLinked: linkUnlinked('customer', companyId),
    supplierLinked: linkUnlinked('supplier', companyId),
    warehouseRepaired: repairWarehouseAccountingLinks(companyId).repairedCount,
  }
}

function linkUnlinked(kind: 'customer' | 'supplier', companyId?: string): number {
  const unlinked = db.all<{ id: string; company_id: string }>(
    `SELECT id, company_id FROM ${KINDS[kind].table}
     WHERE company_id = COALESCE(?, company_id) AND COALESCE(account_id, '') = ''`,
    companyId,
  )
  for (const { id, company_id } of unlinked) ensureLinkedAccount(company_id, kind, id)
  return unlinked.length
}

/**
 * Links warehouses that have no account of their own, or still the single inventory account of old charts.
 * Returns how many were repaired.
 */
export function repairWarehouseAccountingLinks(companyId?: string): { repairedCount: number } {
  const warehouses = db.all<{ id: string; company_id: string; account_id: string | null }>(
    'SELECT id, company_id, account_id FROM warehouses WHERE company_id = COALESCE(?, company_id)',
    companyId,
  )
  let repairedCount = 0
  for (const { id, company_id, account_id } of warehouses) {
    // Read inside the loop, because repairing one warehouse can change the account of the next.
    const account = getAccount(company_id, account_id)
    const code = account && knownCode(account)
    if (code !== undefined && code !== OLD_INVENTORY && !isGuaranteed(code)) continue
    ensureWarehouseSubaccount(company_id, id)
    repairedCount++
  }
  return { repairedCount }
}

onStartup('chart', () => void syncAllCustomerAndSupplierAccounts())
