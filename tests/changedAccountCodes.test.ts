/**
 * Companies may change account codes, so no report may depend on them. All reports are tried, so new ones are
 * covered too.
 */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { api } from '../src/api.ts'
import { readAccounts } from '../src/ledger/chart/accountList.ts'
import { updateAccount } from '../src/ledger/chart/maintenance.ts'
import { seedDefaultAccounts } from '../src/ledger/chart/template.ts'
import { COMPANY } from './company.ts'
import { fillCompanyWithLongTexts } from './companyWithLongTexts.ts'
import { restoreDatabaseBeforeEach } from './restoredDatabase.ts'
import { ctxOf } from './users.ts'

seedDefaultAccounts(COMPANY)
restoreDatabaseBeforeEach()

const REPORTS = api
  .flatMap(({ prefix, routes }) => (prefix === '/api/tenant/' ? routes : []))
  .filter(({ methods }) => methods.includes('GET'))
  .flatMap(({ paths: [path = ''], run }) =>
    /^(accounts|dashboard|inventory|payroll|reports|trial-balance)\b[^:]*$/.test(path) ? [{ path, run }] : [],
  )

/**
 * Fills the company and reads the numbers in each report. They are sorted, because reports list accounts by
 * code.
 */
async function readFigures(): Promise<Record<string, string[]>> {
  fillCompanyWithLongTexts()
  const found: Record<string, string[]> = {}
  for (const { path, run } of REPORTS) {
    const answer = JSON.stringify(await run.read?.(ctxOf()))
    found[path] = answer?.match(/(?<=":)-?\d[\d.]*(?=[,}])/g)?.sort() ?? []
  }
  return found
}

let originalFigures: Awaited<ReturnType<typeof readFigures>>

it('reports contain figures', async () => {
  originalFigures = await readFigures()
  assert.ok(Object.values(originalFigures).flat().length > 1000)
})

it('reports show the same figures after account codes have changed', async () => {
  for (const { id, code } of readAccounts(COMPANY))
    if (code.length > 1) updateAccount(ctxOf(), id, { code: `9${code}` })
  const found = await readFigures()
  for (const [path, amounts] of Object.entries(originalFigures)) assert.deepEqual(found[path], amounts, path)
})
