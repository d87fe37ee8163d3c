import { numberOrZero, round } from '../../core/numbers.ts'
import { textOf } from '../../core/text.ts'
import { auditBy } from '../audit/recorder.ts'
import { newRowId, nextFreeCode } from '../db/codes.ts'
import { db } from '../db/connections.ts'
import { LongList } from '../db/longList.ts'
import { findOwned, requireOwned } from '../db/owned.ts'
import { insertRow } from '../db/rows.ts'
import { and, type SqlClause } from '../db/sql.ts'
import type { Ctx } from '../http/context.ts'
import { businessDate } from '../http/dates.ts'
import { Refusal } from '../http/refusal.ts'
import type { RequestData } from '../http/requestFields.ts'
import { type Account, getAccount, getOrCreateAccount } from '../ledger/chart/accounts.ts'
import { choosePaymentAccount, validatePaymentAccount } from '../ledger/chart/paymentAccounts.ts'
import { buildDateColumnFyClause, getEffectiveFiscalYear } from '../ledger/fiscal/context.ts'
import { assertOpenFor } from '../ledger/fiscal/postingGate.ts'
import { writeDocumentEntry } from './entries.ts'
import { firstAccount } from './parties.ts'

export interface Expense {
  id: string
  company_id: string
  expense_number: string
  date: string
  category: string
  amount: number
  payment_method: string
  description: string
  project_id: string | null
  created_at: string
  /** An expense can only be cancelled by reversing its journal entry. */
  status: 'POSTED' | 'CANCELLED'
}

export interface ListedExpense extends Expense {
  /** The journal entry, if it can still be reversed. */
  entry_id: string | null
}

/** The account of an expense: the first row with a word that occurs in the category. */
const ACCOUNTS: readonly (readonly [words: readonly string[], code: string, name: string])[] = [
  [['إيجار'], '322000', 'إيجار المقرات والمكاتب'],
  [['مرافق', 'كهرباء', 'مياه'], '323000', 'مرافق ومياه وكهرباء وإنترنت'],
  [['رواتب', 'أجور'], '321000', 'رواتب وأجور إدارية'],
  [['صيانة', 'تشغيل'], '324000', 'صيانة وتشغيل'],
  [['تسويق', 'دعاية'], '325000', 'دعاية وإعلان وتسويق'],
  [['نثر', 'مكتب'], '329000', 'نثريات ومصاريف مكتبية'],
  [[''], '320000', 'مصروفات عمومية وإدارية متنوعة'],
]

/**
 * The ids of expenses whose entry was reversed. If the reversal was reversed too, the expense counts again, so an odd
 * number of reversals is required.
 */
const CANCELLED_EXPENSES = `WITH RECURSIVE reversed (id, entry_id, times) AS (
    SELECT reference_id, reversal_entry_id, 1 FROM journal_entries
    WHERE reversal_entry_id > '' AND +company_id = ? AND reference_type = 'EXPENSE' AND reference_id > ''
    UNION ALL
    SELECT reversed.id, reversal_entry_id, times + 1
    FROM reversed JOIN journal_entries je ON je.id = entry_id WHERE reversal_entry_id > '')
  SELECT id FROM reversed GROUP BY id HAVING MAX(times) % 2`

/** The condition on `expenses` for those that were not cancelled. */
export const notCancelled = (companyId: string): SqlClause => ({
  sql: `expenses.id NOT IN (${CANCELLED_EXPENSES})`,
  params: [companyId],
})

/** The expenses of the viewed fiscal year, the latest first. */
export const expenseList = (companyId: string): LongList<ListedExpense> =>
  new LongList({
    table: 'expenses',
    by: 'date',
    scope: and(
      { sql: 'company_id = ?', params: [companyId] },
      buildDateColumnFyClause(getEffectiveFiscalYear(companyId), 'date'),
    ),
    read: ({ sql, params }) =>
      db.all<ListedExpense>(
        `SELECT *, IIF(id IN (${CANCELLED_EXPENSES}), 'CANCELLED', 'POSTED') AS status,
           (SELECT je.id FROM journal_entries je WHERE je.company_id = expenses.company_id
              AND je.reference_id = expenses.id AND je.reference_type = 'EXPENSE' AND je.status = 'POSTED') AS entry_id
         FROM expenses WHERE ${sql}
         ORDER BY date DESC, created_at DESC, rowid DESC`,
        companyId,
        ...params,
      ),
  })

/** Records an expense and books it at once. */
export function createExpense(ctx: Ctx, data: RequestData): Expense {
  const { companyId } = ctx
  // Journal entries keep four decimals, even if the company shows fewer.
  const amount = round(numberOrZero(data.amount), 4)
  if (amount <= 0) throw new Refusal('مبلغ المصروف يجب أن يكون أكبر من الصفر.')
  const date = businessDate(data.date) ?? ctx.clientLocalDate
  assertOpenFor(ctx, 'EXPENSE', date)
  const category = textOf(data.category)
  const description = textOf(data.description)
  const project = textOf(data.project_id) || null
  if (project) requireOwned('projects', companyId, project, 'المشروع غير موجود.')
  const expense = {
    id: newRowId('exp_', 'expenses'),
    company_id: companyId,
    category: category || 'مصروفات عامة',
    amount,
    payment_method: textOf(data.payment_method) || 'CASH',
    date,
    description,
    project_id: project,
  }

  return db.transaction(() => {
    const paidFrom = data.payment_account_id
      ? validatePaymentAccount(companyId, data.payment_account_id)
      : choosePaymentAccount(companyId, expense.payment_method)
    const number = nextFreeCode({
      table: 'expenses',
      column: 'expense_number',
      companyId,
      prefix: 'EXP-',
      digits: 4,
    })
    insertRow('expenses', { ...expense, expense_number: number })
    const memo = `سند مصروف رقم ${number} - ${category || 'مصروفات'}${description && ` (${description})`}`
    writeDocumentEntry(ctx, {
      type: 'EXPENSE',
      number,
      documentId: expense.id,
      date: expense.date,
      description: memo,
      lines: [
        {
          account: () => getAccount(companyId, data.account_id) ?? expenseAccount(companyId, category),
          debit: amount,
          memo,
        },
        { account: paidFrom, credit: amount, memo },
      ],
    })
    auditBy(ctx, {
      action: 'CREATE_EXPENSE',
      module: 'ACCOUNTING',
      entityType: 'Expense',
      entityId: expense.id,
      newValues: { ...expense, expense_number: number },
    })
    return { ...findOwned<Expense>('expenses', companyId, expense.id), status: 'POSTED' } as Expense
  })
}

/**
 * The account for a category. If the company has deleted it, the first expense account outside the cost of sales takes
 * its place, so that gross profit stays right.
 */
function expenseAccount(companyId: string, category: string): Account {
  const found = ACCOUNTS.find(([words]) => words.some((word) => category.includes(word)))
  const [, code, name_ar] = found as (typeof ACCOUNTS)[number]
  const anyExpense = () =>
    db.get<Account>(
      `SELECT * FROM accounts WHERE company_id = ? AND type = 'EXPENSE' AND is_posting = 1 AND known_as IS NOT ''
         AND COALESCE(category, '') NOT IN ('COST_OF_GOODS_SOLD', 'COST_OF_SALES')
       ORDER BY code LIMIT 1`,
      companyId,
    )
  return firstAccount(
    companyId,
    [code],
    () =>
      anyExpense() ??
      getOrCreateAccount(companyId, { code, name_ar, type: 'EXPENSE', category: 'OPERATING_EXPENSE' }),
  )
}
