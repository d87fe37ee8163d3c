import { requireApproval } from '../../access/approval.ts'
import { auditBy } from '../../audit/recorder.ts'
import { db } from '../../db/connections.ts'
import type { Ctx } from '../../http/context.ts'
import { onStartup } from '../../startup.ts'
import {
  type Account,
  type AccountType,
  insertAccount,
  isRoot,
  knownCode,
  LEGACY_ACCOUNT_CODE_MAP,
  LEGACY_PARENT_CODE_MAP,
  ROOT_CODES,
} from './accounts.ts'
import { AccountTree } from './accountTree.ts'
import { deletedAccountCodes } from './codes.ts'
import { type TemplateAccount, UNIVERSAL_CHART_OF_ACCOUNTS } from './templateChart.ts'

/**
 * Group for an account without a parent, by the first digit of its code. Used only if the group has a
 * matching type.
 */
const GROUPS_BY_FIRST_DIGIT: Readonly<Record<string, string>> = {
  2: '23',
  3: '32',
  4: '41',
  5: '31',
  6: '32',
}
const DEFAULT_GROUP = '12'
const GROUPS_BY_TYPE: Readonly<Record<AccountType, readonly string[]>> = {
  ASSET: ['12', '1'],
  LIABILITY: ['23', '2'],
  EQUITY: ['21', '2'],
  EXPENSE: ['32', '3'],
  REVENUE: ['41', '4'],
}

const templateParents = new Map(
  UNIVERSAL_CHART_OF_ACCOUNTS.map((account) => [account.code, account.parent_code]),
)

export interface SeedResult {
  /** Missing if the company already had accounts. */
  count?: number
  message: string
}

/**
 * Completes the chart if one of its roots is missing. Call it in the transaction that creates a company, and
 * before a posting looks up accounts: in old files some companies have no chart.
 */
export function ensureChart(companyId: string): void {
  const roots = db.get<{ count: number }>(
    `SELECT COUNT(*) AS count FROM accounts WHERE company_id = ? AND code IN (SELECT value FROM json_each(?))`,
    companyId,
    JSON.stringify(ROOT_CODES),
  )
  if (roots?.count !== ROOT_CODES.length) completeChart(companyId)
}

/** Creates all accounts of the template for a company without accounts. */
export function seedDefaultAccounts(companyId: string): SeedResult {
  if (db.get('SELECT 1 FROM accounts WHERE company_id = ?', companyId))
    return { message: 'دليل الحسابات مهيأ بالفعل.' }
  const count = db.transaction(() => {
    const added = addMissing(companyId, UNIVERSAL_CHART_OF_ACCOUNTS, companyId.slice(-4))
    assignParents(companyId, (account) => [templateParents.get(knownCode(account))])
    return added
  })
  return { count, message: 'تم إنشاء الهيكل القياسي لدليل الحسابات الموحد بأرصدة صفرية بنجاح.' }
}

/**
 * If a root is missing or an account has no parent, adds the missing accounts of the template, except deleted
 * ones, and gives every account a parent. Existing parents do not change.
 */
export function completeChart(companyId: string): void {
  if (isTreeComplete(companyId)) return
  db.transaction(() => {
    const deleted = new Set(deletedAccountCodes(companyId))
    const template = UNIVERSAL_CHART_OF_ACCOUNTS.filter(({ code }) => !deleted.has(code))
    addMissing(companyId, template, companyId.slice(-6))
    assignMissingParents(companyId)
  })
}

/**
 * Gives every account without a parent the one from the template, or else a group by code and type. Called as
 * soon as such an account is saved, so that statements do not change later.
 */
export function assignMissingParents(companyId: string): void {
  const deleted = new Set(deletedAccountCodes(companyId))
  assignParents(companyId, (account) => {
    const code = account.known_as || account.code
    return [
      deleted.has(code) ? undefined : templateParents.get(code),
      LEGACY_PARENT_CODE_MAP.get(code),
      GROUPS_BY_FIRST_DIGIT[account.code.charAt(0)] ?? DEFAULT_GROUP,
      ...(GROUPS_BY_TYPE[account.type] ?? []),
    ]
  })
}

function isTreeComplete(companyId: string): boolean {
  const accounts = db.all<Pick<Account, 'code' | 'parent_id'>>(
    'SELECT code, parent_id FROM accounts WHERE company_id = ?',
    companyId,
  )
  const codes = new Set(accounts.map(({ code }) => code))
  return (
    ROOT_CODES.every((code) => codes.has(code)) &&
    accounts.every((account) => account.parent_id || isRoot(account))
  )
}

/** Completes charts of earlier versions at the start, before statements are read. */
onStartup('chart', () => {
  for (const { id } of db.all<{ id: string }>('SELECT DISTINCT company_id AS id FROM accounts'))
    completeChart(id)
})

type PreviewAccount = Omit<Account, 'company_id' | 'is_system' | 'is_active' | 'created_at'>

export interface MergePreview {
  companyId: string
  existingCount: number
  toAddCount: number
  toAdd: Omit<TemplateAccount, 'is_system'>[]
  /** `suggestedCode` is the current code for an old one. */
  existing: (PreviewAccount & { suggestedCode: string | null })[]
}

export function previewMergeChartOfAccounts(companyId: string): MergePreview {
  const accounts = db.all<PreviewAccount>(
    `SELECT id, code, name_ar, name_en, type, category, balance, is_parent, is_posting, parent_id
     FROM accounts WHERE company_id = ? ORDER BY code`,
    companyId,
  )
  const existing = accounts.map((account) => ({
    ...account,
    suggestedCode: LEGACY_ACCOUNT_CODE_MAP.get(account.code) ?? null,
  }))
  const toAdd = missingFrom(companyId, UNIVERSAL_CHART_OF_ACCOUNTS).map(
    ({ is_system, ...account }) => account,
  )
  return { companyId, existingCount: existing.length, toAddCount: toAdd.length, toAdd, existing }
}

/**
 * Adds the accounts that a chart lacks compared with the template. Existing balances, entries, names and
 * parents do not change.
 */
export function executeMergeChartOfAccounts(ctx: Ctx) {
  const { companyId } = ctx
  const act = {
    action: 'MERGE_UNIVERSAL_CHART_OF_ACCOUNTS',
    entityType: 'ChartOfAccounts',
    entityId: companyId,
  }
  requireApproval(ctx, act)
  const [addedCount, linkedCount] = db.transaction(() => {
    const added = addMissing(companyId, UNIVERSAL_CHART_OF_ACCOUNTS)
    const linked = assignParents(companyId, (account) => [templateParents.get(knownCode(account))])
    db.run(
      `UPDATE accounts SET is_parent = 1, is_posting = 0
       WHERE company_id = ? AND id IN (SELECT parent_id FROM accounts WHERE company_id = ?)`,
      companyId,
      companyId,
    )
    return [added, linked]
  })
  auditBy(ctx, { ...act, module: 'ACCOUNTING' })
  const message = `تم دمج الدليل الموحد بنجاح: تمت إضافة ${addedCount} حساب وهيكل رئيسي وربط ${linkedCount} علاقة هرمية دون المساس بأي حركات أو أرصدة سابقة.`
  return { success: true, addedCount, linkedCount, message }
}

function missingFrom(companyId: string, template: readonly TemplateAccount[]): TemplateAccount[] {
  const rows = db.all<Pick<Account, 'code' | 'known_as'>>(
    'SELECT code, known_as FROM accounts WHERE company_id = ?',
    companyId,
  )
  const codes = new Set(rows.flatMap((account) => [account.code, knownCode(account)]))
  return template.filter(({ code }) => !codes.has(code))
}

/**
 * Adds template accounts with unused codes, without parents. Ids are built from `idStem` and the code unless
 * that id is taken: stems of two companies can be equal, and accounts can change their codes.
 */
function addMissing(companyId: string, template: readonly TemplateAccount[], idStem?: string): number {
  const missing = missingFrom(companyId, template)
  for (const { parent_code, ...account } of missing) {
    const id = `acc_${idStem}_${account.code}`
    const isFree = idStem !== undefined && !db.get('SELECT 1 FROM accounts WHERE id = ?', id)
    insertAccount(companyId, { ...account, id: isFree ? id : undefined })
  }
  return missing.length
}

type AccountPosition = Pick<Account, 'id' | 'code' | 'known_as' | 'type' | 'parent_id'>

/**
 * Whether an account of this type may stand below the parent. Statements use types and the chart uses
 * parents, so the two must match.
 */
export const matchesParentType = (parent: Pick<Account, 'code' | 'type'>, type: AccountType): boolean =>
  type === parent.type || (isRoot(parent) && parent.type === 'LIABILITY' && type === 'EQUITY')

/** Accounts without a known type, from old files, fit every group. */
const hasTypeFor = (group: AccountPosition, type: AccountType): boolean =>
  !(type in GROUPS_BY_TYPE) || matchesParentType(group, type)

/**
 * Puts each account without a parent below the first suitable group in `groupsOf`, which returns codes.
 * Returns the number of accounts changed.
 */
function assignParents(
  companyId: string,
  groupsOf: (account: AccountPosition) => (string | undefined)[],
): number {
  const accounts = db.all<AccountPosition>(
    'SELECT id, code, known_as, type, parent_id FROM accounts WHERE company_id = ?',
    companyId,
  )
  const tree = new AccountTree(accounts)
  const byCode = new Map(accounts.map((account) => [knownCode(account), account]))
  let placed = 0
  for (const account of accounts) {
    if (account.parent_id || isRoot(account)) continue
    const group = groupsOf(account)
      .map((code) => code && byCode.get(code))
      .find(
        (candidate) => candidate && hasTypeFor(candidate, account.type) && !tree.path(candidate).has(account),
      )
    if (!group) continue
    db.run('UPDATE accounts SET parent_id = ? WHERE id = ?', group.id, account.id)
    account.parent_id = group.id
    placed++
  }
  return placed
}
