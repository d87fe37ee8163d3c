import assert from 'node:assert/strict'
import { it } from 'node:test'
import { round } from '../../../core/numbers.ts'
import { assertBooksAgree } from '../../../tests/books.ts'
import { COMPANY, ctxOf } from '../../../tests/harness.ts'
import { recomputeAccountDays } from '../../db/accountDays.ts'
import { db } from '../../db/connections.ts'
import { insertRow } from '../../db/rows.ts'
import { insertAccount } from '../chart/accounts.ts'
import { ensureCustomerAccount, ensureSupplierAccount } from '../chart/linked.ts'
import { buildJournalFyClause, fiscalYears } from '../fiscal/context.ts'
import { accountMovements } from './days.ts'
import { createJournalEntry, deleteJournalEntry, updateJournalEntry } from './entries.ts'
import { postJournalEntry, reverseJournalEntry } from './posting.ts'
import { dateCondition, type Movement, movementsByAccount } from './scope.ts'
import { AFFECTS_BALANCES, type EntryStatus, type NewLine } from './writer.ts'

const STEPS = 500
const ctx = ctxOf()

insertRow('customers', { id: 'cust_1', company_id: COMPANY, code: 'CUST-0001', name: 'مكتبة الأمل' })
insertRow('suppliers', { id: 'supp_1', company_id: COMPANY, code: 'SUP-0001', name: 'مطابع الشروق' })
const accountIds = [
  insertAccount(COMPANY, { code: '121900', name_ar: 'الصندوق', type: 'ASSET', category: null }),
  insertAccount(COMPANY, { code: '411900', name_ar: 'المبيعات', type: 'REVENUE', category: null }),
  insertAccount(COMPANY, { code: '321900', name_ar: 'الرواتب', type: 'EXPENSE', category: null }),
  ensureCustomerAccount(COMPANY, 'cust_1'),
  ensureSupplierAccount(COMPANY, 'supp_1'),
].flatMap((account) => account?.id ?? [])

/** Always the same sequence, so that failures are reproducible. */
let state = 20260315
function random(below: number): number {
  state = (state * 48271) % 2147483647
  return state % below
}
const pick = <T>(list: readonly T[]): T => list[random(list.length)] as T

/** Up to six balanced lines, with amounts in whole piastres. */
function randomLines(): NewLine[] {
  const debits = Array.from({ length: 1 + random(4) }, () => 1 + random(1_000_000))
  const total = debits.reduce((sum, amount) => sum + amount, 0)
  const part = random(total)
  return [
    ...debits.map((amount) => ({ account_id: pick(accountIds), debit: amount / 100 })),
    ...[part, total - part].map((amount) => ({ account_id: pick(accountIds), credit: amount / 100 })),
  ]
}

const write = (status: 'DRAFT' | 'POSTED') => () =>
  createJournalEntry(ctx, {
    date: `2026-0${1 + random(9)}-15`,
    reference_type: pick(['MANUAL', 'OPENING', 'ADJUSTMENT']),
    lines: randomLines(),
    status,
  })

const onAny = (status: EntryStatus, act: (id: string) => unknown) => () => {
  const entries = db.all<{ id: string }>(
    'SELECT id FROM journal_entries WHERE status = ? ORDER BY rowid',
    status,
  )
  if (entries.length > 0) act(pick(entries).id)
}

const ACTS: readonly [name: string, act: () => unknown][] = [
  ['writing a draft', write('DRAFT')],
  ['writing a posted entry', write('POSTED')],
  ['posting a draft', onAny('DRAFT', (id) => postJournalEntry(ctx, id))],
  ['editing a draft', onAny('DRAFT', (id) => updateJournalEntry(ctx, id, { lines: randomLines() }))],
  ['deleting a draft', onAny('DRAFT', (id) => deleteJournalEntry(ctx, id))],
  ['reversing an entry', onAny('POSTED', (id) => reverseJournalEntry(ctx, id))],
]

const kept = () =>
  db.all(
    `SELECT account_id, fiscal_year_id, reference_type, day, ROUND(debit, 2) AS debit, ROUND(credit, 2) AS credit, is_latest
     FROM account_days ORDER BY 1, 2, 3, 4`,
  )

/** By account, without accounts that have no movement. */
const shown = (movements: ReadonlyMap<string, Movement>) =>
  [...movements]
    .map(([id, { debit, credit }]) => [id, round(debit), round(credit)] as const)
    .filter(([, debit, credit]) => debit || credit)
    .toSorted()

it('balances and journal agree after any sequence of changes', () => {
  for (let step = 1; step <= STEPS; step++) {
    const [name, act] = pick(ACTS)
    act()
    assertBooksAgree(`${name} in step ${step}`)
  }

  const written = kept()
  recomputeAccountDays(db, COMPANY)
  assert.deepEqual(kept(), written)

  const counted = { sql: `je.company_id = ? AND ${AFFECTS_BALANCES('je')}`, params: [COMPANY] }
  const [whole] = fiscalYears(COMPANY)
  assert.ok(whole)
  // Reversals have no fiscal year id and are placed by date.
  const short = { ...whole, name: 'short', start_date: '2026-03-01', end_date: '2026-06-30' }
  for (const year of [undefined, whole, short])
    for (const [from, to] of [[], ['2026-08-01'], [undefined, '2026-05-14'], ['2026-02-16', '2026-07-15']]) {
      const ofLines = movementsByAccount(
        counted,
        buildJournalFyClause(year),
        dateCondition('>=', from),
        dateCondition('<=', to),
      )
      const ofDays = accountMovements(COMPANY, { year, from, to })
      assert.deepEqual(shown(ofDays), shown(ofLines), `${year?.name} from ${from} to ${to}`)
    }
})
