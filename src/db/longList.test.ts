/*
 * Fills `expenses` with 300 generated rows and checks that `LongList` returns the same rows in the
 * same order as a single query, though it reads them in small parts. The small `size` makes even
 * this table take many parts. `read` in `listOf` records its largest result in `largest`, which
 * the first two tests reset before they measure. The last test also resumes a list from its
 * cursors.
 */
import assert from 'node:assert/strict'
import { before, it } from 'node:test'
import { COMPANY } from '../../tests/company.ts'
import { db } from './connections.ts'
import { type Cursor, LongList, type Order } from './longList.ts'
import { limitTo, type Page } from './sql.ts'

/** The largest number of rows read at once. */
let largest = 0

const MATCHING = "category <> 'إيجار'"

const listOf = (asked: { page?: Page; order?: Order; isFiltered?: boolean }): LongList<{ id: string }> =>
  new LongList({
    table: 'expenses',
    by: 'date',
    scope: { sql: 'company_id = ?', params: [COMPANY] },
    filters: [asked.isFiltered ? { sql: MATCHING, params: [] } : undefined],
    page: asked.page,
    order: asked.order,
    size: 10,
    read: (where, page) => {
      const rows = db.all<{ id: string }>(
        `SELECT id FROM expenses WHERE ${where.sql} ORDER BY ${asked.order?.sql ?? 'date DESC, rowid DESC'} ${page.sql}`,
        ...where.params,
        ...page.params,
      )
      // Counts only the rows returned here, not the rowids and keys that `LongList` queries by
      // itself.
      largest = Math.max(largest, rows.length)
      return rows
    },
  })

// 7 and 100 have no common factor, so the rows fall on 100 days with three each. Every third row
// matches the filter, 100 in all, and every fifth has no description.
before(() =>
  db.run(
    `WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 300)
     INSERT INTO expenses (id, company_id, date, category, amount, description)
     SELECT 'exp_' || i, ?, DATE('2026-01-01', (i * 7 % 100) || ' days'), IIF(i % 3, 'إيجار', 'نقل'), i % 4,
       IIF(i % 5, CHAR(97 + i % 11), NULL) FROM n`,
    COMPANY,
  ),
)

it('a page of a list contains the same rows as the whole list, without reading many rows at once', () => {
  // With three rows a day and a size of 10, a part ends after 12 rows. For offset 290 without a
  // filter, 24 parts (288 rows) are skipped unread and two more rows are cut from the last one.
  const pages: Page[] = [{ limit: 5 }, { limit: 7, offset: 3 }, { limit: 50, offset: 120 }, { offset: 290 }]
  for (const page of [...pages, { limit: 1e308 }, { limit: 20, offset: 1e308 }])
    for (const isFiltered of [false, true]) {
      const { sql, params } = limitTo(page)
      const expected = db.all(
        `SELECT id FROM expenses WHERE ${isFiltered ? MATCHING : 'TRUE'} ORDER BY date DESC, rowid DESC ${sql}`,
        ...params,
      )
      largest = 0
      const rows = [...listOf({ page, isFiltered }).rows()].flat()
      assert.deepEqual(rows, expected, JSON.stringify({ page, isFiltered }))
      assert.ok(largest <= 40, `${largest} rows were read at once.`)
    }
})

it('a list in another order is the same as if it was sorted by the database', () => {
  // Descriptions can be NULL and amounts have only four values, so that merging the ranges has to
  // deal with NULLs and with equal keys.
  for (const key of ['description', 'amount', 'date'])
    for (const isRising of [true, false]) {
      const sql = `${key} ${isRising ? 'ASC' : 'DESC'}, date DESC, rowid DESC`
      const list = listOf({ order: { from: 'expenses', key, isRising, sql }, isFiltered: true })
      const sorted = list.all()
      assert.equal(sorted.length, 100)
      // `all()` has just read 100 rows at once, which would exceed the limit checked below.
      largest = 0
      assert.deepEqual([...list.rows()].flat(), sorted, sql)
      assert.ok(largest <= 10, `${largest} rows were read at once.`)
    }
})

it('a list in the order of its owners continues in each part where the previous one ended', () => {
  // Some owners have the same name, so that their rows are mixed.
  db.run(
    `INSERT INTO customers (id, company_id, name) SELECT DISTINCT description, company_id, UNICODE(description) / 3
     FROM expenses WHERE description IS NOT NULL`,
  )
  const from = 'expenses JOIN customers owner ON owner.id = expenses.description'
  for (const isRising of [true, false]) {
    const sql = `owner.name ${isRising ? 'ASC' : 'DESC'}, date DESC, expenses.rowid DESC`
    // A size of 5 reads at most 20 rows of a name at once. Name 33 belongs to the owners c, d and
    // e with 22 matching rows, so its second part starts at row 20 and has two rows.
    const list = new LongList<{ id: string }>({
      table: 'expenses',
      by: 'date',
      scope: { sql: 'expenses.company_id = ?', params: [COMPANY] },
      filters: [{ sql: MATCHING, params: [] }],
      order: {
        from,
        key: 'owner.name',
        isRising,
        sql,
        owners: {
          table: 'customers owner',
          scope: { sql: 'TRUE', params: [] },
          column: 'expenses.description',
        },
      },
      size: 5,
      read: (where, page) =>
        db.all(
          `SELECT expenses.id FROM ${from} WHERE ${where.sql} ORDER BY ${sql} ${page.sql}`,
          ...where.params,
          ...page.params,
        ),
    })
    const sorted = list.all()
    assert.equal(sorted.length, 80)
    assert.deepEqual([...list.rows()].flat(), sorted)
    const found: object[] = []
    let cursor: Cursor | undefined
    // Each round starts a new generator that knows only the cursor, and takes just its first part.
    do {
      const [part] = list.parts(cursor)
      found.push(...(part?.rows ?? []))
      cursor = part?.next
    } while (cursor)
    assert.deepEqual(found, sorted)
  }
})
