import { textOf } from '../../../core/text.ts'
import { db } from '../../db/connections.ts'
import { updateRow } from '../../db/rows.ts'
import { type Account, getKnownAccount, insertAccount, KNOWN_CODE } from './accounts.ts'
import { GROUP, GUARANTEED, type Guaranteed, type GuaranteedCode, POSTING } from './guaranteedChart.ts'

export function isGuaranteed(code: string): code is GuaranteedCode {
  return Object.hasOwn(GUARANTEED, code)
}

/**
 * Finds the guaranteed account or one that serves the same purpose, corrects it if necessary, and creates it
 * if there is none.
 */
export function ensureAccount(companyId: string, code: GuaranteedCode): Account {
  const { standIns } = GUARANTEED[code]
  const account = getKnownAccount(companyId, code)
  if (account?.is_posting !== 1) {
    const other = firstPosting(companyId, `${KNOWN_CODE('accounts')} = ?`, standIns?.codes)
    if (other) return other
  }
  if (account) return repairAccount(account, code)
  // Names only identify accounts of old charts. "Sales returns of Giza", added by a user, is not for all branches.
  const named = firstPosting(companyId, "known_as IS NOT '' AND name_ar LIKE ?", standIns?.names)
  return named ?? createGuaranteed(companyId, code)
}

function firstPosting(
  companyId: string,
  condition: string,
  values: readonly string[] = [],
): Account | undefined {
  if (values.length === 0) return undefined
  return db.get<Account>(
    `SELECT * FROM accounts WHERE company_id = ? AND is_posting = 1 AND (${values.map(() => condition).join(' OR ')})
     ORDER BY is_active DESC, code LIMIT 1`,
    companyId,
    ...values,
  )
}

function createGuaranteed(companyId: string, code: GuaranteedCode): Account {
  const { names, type, category, is_system, posting, below } = GUARANTEED[code]
  return insertAccount(companyId, {
    code,
    name_ar: names[0],
    name_en: names[1],
    type,
    category,
    is_system,
    parent_id: parentId(companyId, below),
    ...(posting ? POSTING : GROUP),
  })
}

function parentId(companyId: string, below: Guaranteed['below'] = []): string | null {
  if (typeof below === 'string') return ensureAccount(companyId, below).id
  for (const code of below) {
    const parent = getKnownAccount(companyId, code)
    if (parent) return parent.id
  }
  return null
}

function repairAccount(account: Account, code: GuaranteedCode): Account {
  const { posting, restores, names, below } = GUARANTEED[code]
  const wanted: Partial<Account> = posting ? { ...POSTING } : { ...GROUP }
  if (restores && (restores !== 'missing parent' || !account.parent_id))
    wanted.parent_id = parentId(account.company_id, below)
  if (restores === 'parent and names' && account.name_ar !== names[0])
    Object.assign(wanted, { name_ar: names[0], name_en: names[1] })
  return correctAccount(account, wanted)
}

/** Updates the columns of an account that differ from `wanted`. Writes nothing if all are equal. */
export function correctAccount(account: Account, wanted: Partial<Account>): Account {
  const isRight = Object.entries(wanted).every(
    ([column, value]) => account[column as keyof Account] === value,
  )
  if (isRight) return account
  updateRow('accounts', account.id, wanted)
  return { ...account, ...wanted }
}

/** Foreign and government customers have a group of their own. */
export function isExternalSector(sector: unknown): boolean {
  const text = textOf(sector).toUpperCase()
  return ['EXTERNAL', 'FOREIGN', 'GOVERNMENT'].includes(text) || /خارج|حكوم|أجنب/.test(text)
}

export function isForeignSupplierType(type: unknown): boolean {
  const text = textOf(type).toUpperCase()
  return ['EXTERNAL', 'FOREIGN'].includes(text) || /خارج|أجنب/.test(text)
}

export const ensureCustomerParentAccount = (companyId: string, sector?: string | null): Account =>
  ensureAccount(companyId, isExternalSector(sector) ? '122001' : '122000')

export const ensureSupplierParentAccount = (companyId: string, supplierType?: string | null): Account =>
  ensureAccount(companyId, isForeignSupplierType(supplierType) ? '231001' : '231000')

const guaranteed = (code: GuaranteedCode) => (companyId: string) => ensureAccount(companyId, code)

export const ensureCustomerAdvanceParentAccount = guaranteed('233001')
export const ensureWarehouseParentAccount = guaranteed('123')
export const ensureEmployeeParentAccount = guaranteed('235')
export const ensureCogsPostingAccount = guaranteed('311006')
export const ensureSalesReturnsPostingAccount = guaranteed('411001')
export const ensurePurchaseReturnsPostingAccount = guaranteed('311004')
export const ensureAllowedDiscountAccount = guaranteed('411002')
export const ensureReceivedDiscountAccount = guaranteed('512001')

/** The inventory account for stock without a warehouse. */
export function ensureInventoryPostingAccount(companyId: string): Account {
  const inventory = ensureWarehouseParentAccount(companyId)
  return (
    db.get<Account>(
      // Accounts that a user has added come last, because they may be for goods that the company does not own.
      "SELECT * FROM accounts WHERE parent_id = ? AND is_posting = 1 ORDER BY known_as IS '', code LIMIT 1",
      inventory.id,
    ) ?? inventory
  )
}
