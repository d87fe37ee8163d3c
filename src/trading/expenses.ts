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
import { type Account, getAccount, getOrCreateAccount } from '../ledger/chart/accounts.ts'
import { buildDateColumnFyClause, getEffectiveFiscalYear } from '../ledger/fiscal/context.ts'
import { assertOpenFor } from '../ledger/fiscal/postingGate.ts'
import { writeDocumentEntry } from './entries.ts'
import { chooseCashAccount, firstAccount } from './parties.ts'
import type { Data } from './requests.ts'

/** A cost that is paid as it arises. */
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
  /** Cancelled once its entry has been reversed in the journal, which is the only way to take it back. */
  status: 'POSTED' | 'CANCELLED'
}

export interface ListedExpense extends Expense {
  /** Its entry, as long as that can be reversed. */
  entry_id: string | null
}

/** Where expenses are booked: the first row of which a word is found in the category counts. */
const ACCOUNTS: readonly (readonly [words: readonly string[], code: string, name: string])[] = [
  [['إيجار'], '322000', 'إيجار المقرات والمكاتب'],
  [['مرافق', 'كهرباء', 'مياه'], '323000', 'مرافق ومياه وكهرباء وإنترنت'],
  [['رواتب', 'أجور'], '321000', 'رواتب وأجور إدارية'],
  [['صيانة', 'تشغيل'], '324000', 'صيانة وتشغيل'],
  [['تسويق', 'دعاية'], '325000', 'دعاية وإعلان وتسويق'],
  [['نثر', 'مكتب'], '329000', 'نثريات ومصاريف مكتبية'],
  [[''], '320000', 'مصروفات عمومية وإدارية متنوعة'],
]

/** Those that have been taken back. Whoever has reversed the reversal as well has left an expense as it was. */
const TAKEN_BACK = `WITH RECURSIVE reversed (id, entry_id, times) AS (
    SELECT reference_id, reversal_entry_id, 1 FROM journal_entries
    WHERE reversal_entry_id > '' AND +company_id = ? AND reference_type = 'EXPENSE' AND reference_id > ''
    UNION ALL
    SELECT reversed.id, reversal_entry_id, times + 1
    FROM reversed JOIN journal_entries je ON je.id = entry_id WHERE reversal_entry_id > '')
  SELECT id FROM reversed GROUP BY id HAVING MAX(times) % 2`

/** The condition on \`expenses\` for what has been spent. */
export const spentIn = (companyId: string): SqlClause => ({
  sql: `expenses.id NOT IN (${TAKEN_BACK})`,
  params: [companyId],
})

/** The expenses of the year that the company works in, the latest first. */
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
        `SELECT *, IIF(id IN (${TAKEN_BACK}), 'CANCELLED', 'POSTED') AS status,
           (SELECT je.id FROM journal_entries je WHERE je.company_id = expenses.company_id
              AND je.reference_id = expenses.id AND je.reference_type = 'EXPENSE' AND je.status = 'POSTED') AS entry_id
         FROM expenses WHERE ${sql}
         ORDER BY date DESC, created_at DESC, rowid DESC`,
        companyId,
        ...params,
      ),
  })

/** Records an expense and books it at once, whatever year it falls in, if there is one. */
export function createExpense(ctx: Ctx, data: Data): Expense {
  const { companyId } = ctx
  // Entries keep four decimals, whatever the company shows.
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
        { account: () => chooseCashAccount(companyId, expense.payment_method), credit: amount, memo },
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

function expenseAccount(companyId: string, category: string): Account {
  const found = ACCOUNTS.find(([words]) => words.some((word) => category.includes(word)))
  const [, code, name_ar] = found as (typeof ACCOUNTS)[number]
  const anyExpense = () =>
    db.get<Account>(
      `SELECT * FROM accounts WHERE company_id = ? AND type = 'EXPENSE' AND is_posting = 1 AND known_as IS NOT ''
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
