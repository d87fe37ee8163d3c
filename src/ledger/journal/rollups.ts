import { db } from '../../db/connections.ts'
import { readAccounts } from '../chart/accountList.ts'
import { type Account, knownCode } from '../chart/accounts.ts'
import { AccountTree } from '../chart/accountTree.ts'
import { isExternalSector, isForeignSupplierType } from '../chart/guaranteed.ts'

type ChartPosition = Pick<Account, 'id' | 'code' | 'parent_id'> & Partial<Pick<Account, 'known_as'>>

export interface AccountHolder {
  kind: 'employee' | 'warehouse' | 'customer' | 'supplier'
  account_id: string
  /** Sector of a customer, or type of a supplier. */
  class: string | null
}

/** Accounts that reports combine into the line of their parent. */
interface RollupGroup {
  code: string
  label: string
  kind: AccountHolder['kind']
  /** Whether the group holds foreign or domestic parties. Missing if that makes no difference. */
  isAbroad?: boolean
  /** Codes that belong to the group wherever their accounts are in the chart. */
  codes?: RegExp
}

const ROLLUP_GROUPS: readonly RollupGroup[] = [
  { code: '235', label: 'إجمالي الموظفين', kind: 'employee' },
  { code: '123', label: 'إجمالي المخزون', kind: 'warehouse', codes: /^123.|^1200$/ },
  { code: '122000', label: 'إجمالي العملاء المحليين', kind: 'customer', isAbroad: false, codes: /^122000./ },
  {
    code: '122001',
    label: 'إجمالي العملاء الخارجيين',
    kind: 'customer',
    isAbroad: true,
    codes: /^122001.|^1221/,
  },
  { code: '231000', label: 'إجمالي الموردين المحليين', kind: 'supplier', isAbroad: false, codes: /^231000./ },
  {
    code: '231001',
    label: 'إجمالي الموردين الخارجيين',
    kind: 'supplier',
    isAbroad: true,
    codes: /^231001.|^2311/,
  },
]

const groupOf = (account: Omit<ChartPosition, 'id' | 'parent_id'>): RollupGroup | undefined =>
  ROLLUP_GROUPS.find((group) => group.code === knownCode(account).trim())

export const isRollupParent = (account: Omit<ChartPosition, 'id' | 'parent_id'>): boolean =>
  groupOf(account) !== undefined

export function accountHolders(companyId: string): AccountHolder[] {
  return db.all<AccountHolder>(
    `SELECT * FROM (
       SELECT 'employee' AS kind, account_id, NULL AS class, company_id FROM employees
       UNION ALL SELECT 'warehouse', account_id, NULL, company_id FROM warehouses
       UNION ALL SELECT 'customer', account_id, sector, company_id FROM customers
       UNION ALL SELECT 'supplier', account_id, supplier_type, company_id FROM suppliers)
     WHERE company_id = ? AND account_id <> ''`,
    companyId,
  )
}

export interface RollupMembers {
  label: string
  /** Ids of the accounts that are hidden behind the parent's line. */
  members: Set<string>
}

/**
 * The groups of a chart by the id of their parent. Every account belongs to at most one group, and parents to
 * none, so that each amount appears once.
 */
export function membersByParent(
  accounts: readonly ChartPosition[],
  holders: readonly AccountHolder[],
): Map<string, RollupMembers> {
  const parents = accounts.filter(isRollupParent)
  const taken = new Set(parents.map(({ id }) => id))
  const groups = new Map<string, RollupMembers>()
  for (const group of ROLLUP_GROUPS) {
    const parent = parents.find((account) => groupOf(account) === group)
    if (!parent) continue
    const linked = linkedAccounts(group, holders, ({ kind, class: type }) =>
      kind === 'customer' ? isExternalSector(type) : isForeignSupplierType(type),
    )
    const free = accounts.filter(({ id }) => !taken.has(id))
    const tree = new AccountTree(free)
    const claimed = free.filter(
      (account) =>
        account.parent_id === parent.id ||
        linked.has(account.id) ||
        group.codes?.test(knownCode(account).trim()),
    )
    const members = new Set(claimed.flatMap((account) => [...tree.branch(account)].map(({ id }) => id)))
    for (const id of members) taken.add(id)
    groups.set(parent.id, { label: group.label, members })
  }
  return groups
}

/**
 * Recognises foreign parties for the ledger of their group. Compares the stored text without normalising it.
 */
const STORED_AS_FOREIGN = {
  customer: /^(EXTERNAL|FOREIGN|GOVERNMENT)$|خارج|حكوم|أجنب/,
  supplier: /^FOREIGN$|خارج|أجنب/,
}

type NamedAccount = Pick<Account, 'id' | 'code' | 'name_ar'>

/**
 * The accounts whose lines appear in the ledger of one account. For a group, these are all its descendants
 * and members.
 */
export function ledgerAccounts(companyId: string, account: Account): NamedAccount[] {
  const group = groupOf(account)
  if (!group && account.is_posting) return [account]
  const accounts = readAccounts(companyId)
  const below = new AccountTree(accounts).branch(account)
  if (!group) return [...below]
  const linked = linkedAccounts(group, accountHolders(companyId), ({ kind, class: type }) =>
    STORED_AS_FOREIGN[kind === 'customer' ? 'customer' : 'supplier'].test(type ?? ''),
  )
  const claimed = accounts.filter((one) => linked.has(one.id) || group.codes?.test(knownCode(one)))
  return [...new Set([...below, ...claimed])]
}

function linkedAccounts(
  { kind, isAbroad }: RollupGroup,
  holders: readonly AccountHolder[],
  isHolderAbroad: (holder: AccountHolder) => boolean,
): Set<string> {
  const linked = holders.filter(
    (holder) => holder.kind === kind && (isAbroad === undefined || isAbroad === isHolderAbroad(holder)),
  )
  return new Set(linked.map(({ account_id }) => account_id))
}
