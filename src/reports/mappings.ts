import { randomBytes } from 'node:crypto'
import { readNumber } from '../../core/numbers.ts'
import { FINANCIAL_SECTIONS, SECTIONS } from '../../core/statements.ts'
import { textOf } from '../../core/text.ts'
import { auditChange } from '../audit/changes.ts'
import { db } from '../db/connections.ts'
import { insertRow, updateRow } from '../db/rows.ts'
import type { Row } from '../db/sql.ts'
import type { Ctx } from '../http/context.ts'
import { Refusal } from '../http/refusal.ts'
import type { RequestData } from '../http/requestFields.ts'
import { flatMapInTurns, mapInTurns } from '../http/turns.ts'
import { readAccounts } from '../ledger/chart/accountList.ts'
import type { Account } from '../ledger/chart/accounts.ts'
import { AccountTree } from '../ledger/chart/accountTree.ts'
import { classifyInChart } from './classification.ts'
import { trialBalanceRows } from './trialBalance.ts'
import type { AccountMapping, AccountMappingListEntry } from './types.ts'

/** SQL: type and parent of an account. If they change, its statement line is determined again. */
const POSITION = "COALESCE(account.type, '') || ' ' || COALESCE(account.parent_id, '')"
const positionOf = ({ type, parent_id }: Account): string => `${type ?? ''} ${parent_id ?? ''}`

/**
 * Assigns statement lines to new accounts, and again to accounts whose type or parent has changed, including
 * their descendants. Lines that a user has chosen stay, but are marked for review.
 */
export function ensureAccountMappings(companyId: string): void {
  const changed = db.all<{ id: string }>(
    `SELECT account.id FROM accounts account LEFT JOIN account_financial_mappings mapping
       ON mapping.account_id = account.id AND mapping.company_id = account.company_id
     WHERE account.company_id = ? AND placed_as IS NOT ${POSITION}`,
    companyId,
  )
  if (changed.length === 0) return
  const tree = new AccountTree(readAccounts(companyId))
  const moved = new Set(changed.flatMap(({ id }) => [...tree.branch(tree.get(id) as Account)]))
  db.transaction(() => {
    for (const account of moved) classify(companyId, account, tree)
  })
}

function classify(companyId: string, account: Account, tree: AccountTree<Account>): void {
  const { needs_review, ...classification } = classifyInChart(account, tree)
  const placed_as = positionOf(account)
  const line = { ...classification, placed_as }
  const stored = findMapping(companyId, account.id)
  if (stored?.is_chosen) {
    if (stored.placed_as !== placed_as)
      updateRow('account_financial_mappings', stored.id, { placed_as, awaits_review: 1 })
  } else if (stored) updateRow('account_financial_mappings', stored.id, line)
  else {
    const id = `map_${randomBytes(8).toString('hex')}`
    insertRow('account_financial_mappings', { id, company_id: companyId, account_id: account.id, ...line })
  }
}

const findMapping = (companyId: string, accountId: string) =>
  db.get<AccountMapping>(
    'SELECT * FROM account_financial_mappings WHERE company_id = ? AND account_id = ?',
    companyId,
    accountId,
  )

type StoredEntry = Omit<AccountMappingListEntry, 'is_contra' | 'is_active' | 'needs_review'> &
  Pick<AccountMapping, 'is_contra' | 'is_active' | 'awaits_review'>

/**
 * The statement line of every account, in the order of the trial balance. Accounts that are missing there
 * come last.
 */
export async function getAccountMappings(companyId: string): Promise<AccountMappingListEntry[]> {
  ensureAccountMappings(companyId)
  // There may be an account for every customer, so the work is split into steps between which other requests
  // are served.
  const mappings = await flatMapInTurns([companyId], storedEntries)
  const shown = await flatMapInTurns(
    [companyId],
    () => trialBalanceRows(companyId, { showZeroAccounts: true }).rows,
  )
  const order = new Map(shown.map(({ id }, index) => [id, index]))
  const orderOf = ({ account_id }: StoredEntry) => order.get(account_id) ?? order.size
  const byCode = new Intl.Collator('en', { numeric: true })
  mappings.sort((a, b) => orderOf(a) - orderOf(b) || byCode.compare(a.account_code, b.account_code))
  return mapInTurns(mappings, ({ is_contra, is_active, awaits_review, ...mapping }) => ({
    ...mapping,
    is_contra: Boolean(is_contra),
    is_active: Boolean(is_active),
    needs_review: Boolean(awaits_review) || !isPlaced(mapping),
  }))
}

const storedEntries = (companyId: string): StoredEntry[] =>
  db.all(
    `SELECT mapping.id, mapping.company_id, account_id, statement, section, line_item, normal_balance, is_contra,
       mapping.is_active, display_order, code AS account_code, name_ar AS account_name_ar,
       name_en AS account_name_en, type AS account_type, category AS account_category, is_posting, parent_id,
       awaits_review
     FROM account_financial_mappings mapping JOIN accounts account ON account.id = account_id
     WHERE mapping.company_id = ? ORDER BY code`,
    companyId,
  )

const isPlaced = (mapping: Pick<AccountMapping, 'statement' | 'section'>): boolean =>
  SECTIONS.some(({ key, statement }) => key === mapping.section && statement === mapping.statement)

/** Allowed values. An empty value changes nothing. */
const CHOICES: Readonly<Record<string, readonly string[]>> = {
  statement: ['INCOME_STATEMENT', 'BALANCE_SHEET'],
  section: FINANCIAL_SECTIONS.map(({ key }) => key),
  normal_balance: ['DEBIT', 'CREDIT'],
}

/**
 * Adds the statement that the chosen section belongs to. Refuses another statement without a section of its
 * own, because the account would appear on neither.
 */
function withMatchingStatement(choice: Row, stored: AccountMapping): Row {
  const { statement, section } = choice
  if (statement === undefined && section === undefined) return choice
  const found = SECTIONS.find(({ key }) => key === (section ?? stored.section))
  if (!found || found.statement === (statement ?? found.statement))
    return { ...choice, statement: found?.statement ?? statement }
  throw new Refusal(
    `القسم (${found.labels.ar}) ليس من أقسام القائمة المالية المختارة. اختر معها القسم الذي ينتقل إليه الحساب.`,
  )
}

/** Assigns an account to a line that a user has chosen. Changes to the chart no longer change this line. */
export function updateAccountMapping(
  ctx: Ctx,
  accountId: string,
  changes: RequestData,
): AccountMapping | undefined {
  const { companyId } = ctx
  const chosen = Object.entries(CHOICES).map(([column, known]) => {
    const value = changes[column] || undefined
    if (value !== undefined && !known.includes(value as string))
      throw new Refusal(`قيمة غير معروفة في تصنيف الحساب: ${column}.`)
    return [column, value]
  })
  ensureAccountMappings(companyId)
  const mapping = findMapping(companyId, accountId)
  if (!mapping) return undefined

  const order = readNumber(changes.display_order)
  const choice: Row = {
    ...withMatchingStatement(Object.fromEntries(chosen), mapping),
    line_item: textOf(changes.line_item) || undefined,
    is_contra: 'is_contra' in changes ? Number(Boolean(changes.is_contra)) : undefined,
    display_order: Number.isNaN(order) ? undefined : order,
  }
  if (Object.values(choice).every((value) => value === undefined)) return mapping
  const change = {
    action: 'UPDATE_ACCOUNT_MAPPING',
    module: 'ACCOUNTING',
    entityType: 'Account',
    entityId: accountId,
    readRelated: () => ({ ...findMapping(companyId, accountId), placed_as: undefined }),
  }
  return auditChange(ctx, change, () => {
    updateRow('account_financial_mappings', mapping.id, {
      ...choice,
      is_chosen: 1,
      awaits_review: 0,
    })
    return findMapping(companyId, accountId)
  })
}
