import { randomBytes } from 'node:crypto'
import { readNumber } from '../../core/numbers.ts'
import { FINANCIAL_SECTIONS, SECTIONS } from '../../core/statements.ts'
import { textOf } from '../../core/text.ts'
import { auditBy } from '../audit/recorder.ts'
import { db } from '../db/connections.ts'
import { insertRow, updateRow } from '../db/rows.ts'
import type { Ctx } from '../http/context.ts'
import { Refusal } from '../http/refusal.ts'
import type { Account } from '../ledger/chart/accounts.ts'
import { classifyAccount } from './classification.ts'
import { trialBalanceRows } from './trialBalance.ts'
import type { AccountMapping, AccountMappingListEntry } from './types.ts'

/** Places the accounts that are on no statement yet. What somebody has decided stays. */
export function ensureAccountMappings(companyId: string): void {
  const accounts = db.all<Account>(
    `SELECT * FROM accounts WHERE company_id = ? AND id NOT IN (
       SELECT account_id FROM account_financial_mappings WHERE company_id = ?)`,
    companyId,
    companyId,
  )
  if (accounts.length === 0) return
  db.transaction(() => {
    for (const account of accounts) {
      const { needs_review, ...classification } = classifyAccount(account)
      insertRow('account_financial_mappings', {
        id: `map_${randomBytes(8).toString('hex')}`,
        company_id: companyId,
        account_id: account.id,
        ...classification,
      })
    }
  })
}

type StoredEntry = Omit<AccountMappingListEntry, 'is_contra' | 'is_active' | 'needs_review'> &
  Pick<AccountMapping, 'is_contra' | 'is_active'>

/** Where every account stands, in the order of the trial balance; then those that it leaves out. */
export function getAccountMappings(companyId: string): AccountMappingListEntry[] {
  ensureAccountMappings(companyId)
  const mappings = db.all<StoredEntry>(
    `SELECT mapping.id, mapping.company_id, account_id, statement, section, line_item, normal_balance, is_contra,
       mapping.is_active, display_order, code AS account_code, name_ar AS account_name_ar,
       name_en AS account_name_en, type AS account_type, category AS account_category, is_posting, parent_id
     FROM account_financial_mappings mapping JOIN accounts account ON account.id = account_id
     WHERE mapping.company_id = ? ORDER BY code`,
    companyId,
  )
  const places = new Map(
    trialBalanceRows(companyId, { showZeroAccounts: true }).rows.map(({ id }, place) => [id, place]),
  )
  const placeOf = ({ account_id }: StoredEntry) => places.get(account_id) ?? places.size
  const byCode = new Intl.Collator('en', { numeric: true })
  return mappings
    .sort((a, b) => placeOf(a) - placeOf(b) || byCode.compare(a.account_code, b.account_code))
    .map(({ is_contra, is_active, ...mapping }) => ({
      ...mapping,
      is_contra: Boolean(is_contra),
      is_active: Boolean(is_active),
      needs_review: !isPlaced(mapping),
    }))
}

const isPlaced = (mapping: Pick<AccountMapping, 'statement' | 'section'>): boolean =>
  SECTIONS.some(({ key, statement }) => key === mapping.section && statement === mapping.statement)

/** What can be chosen of a mapping; an empty value chooses nothing. */
const CHOICES: Readonly<Record<string, readonly string[]>> = {
  statement: ['INCOME_STATEMENT', 'BALANCE_SHEET'],
  section: FINANCIAL_SECTIONS.map(({ key }) => key),
  normal_balance: ['DEBIT', 'CREDIT'],
}

/** Moves an account to another line of the statements. */
export function updateAccountMapping(
  ctx: Ctx,
  accountId: string,
  changes: Readonly<Record<string, unknown>>,
): AccountMapping | undefined {
  const { companyId } = ctx
  const stored = () =>
    db.get<AccountMapping>(
      'SELECT * FROM account_financial_mappings WHERE company_id = ? AND account_id = ?',
      companyId,
      accountId,
    )
  const chosen = Object.entries(CHOICES).map(([column, known]) => {
    const value = changes[column] || undefined
    if (value !== undefined && !known.includes(value as string))
      throw new Refusal(`قيمة غير معروفة في تصنيف الحساب: ${column}.`)
    return [column, value]
  })
  if (!stored()) ensureAccountMappings(companyId)
  const mapping = stored()
  if (!mapping) return undefined

  const order = readNumber(changes.display_order)
  updateRow('account_financial_mappings', mapping.id, {
    ...Object.fromEntries(chosen),
    line_item: textOf(changes.line_item) || undefined,
    is_contra: 'is_contra' in changes ? Number(Boolean(changes.is_contra)) : undefined,
    display_order: Number.isNaN(order) ? undefined : order,
  })
  auditBy(ctx, {
    action: 'UPDATE_ACCOUNT_MAPPING',
    module: 'ACCOUNTING',
    entityType: 'Account',
    entityId: accountId,
    oldValues: mapping,
    newValues: stored(),
  })
  return stored()
}
