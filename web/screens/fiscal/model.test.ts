import assert from 'node:assert/strict'
import { beforeEach, describe, it, mock } from 'node:test'
import { moduleData } from '../../frame/index.ts'
import { erpModules } from '../../shell/modules.ts'
import { session } from '../../shell/session.ts'
import * as model from './model.ts'
import { validateActiveFiscalAndPeriod } from './validation.ts'

class Storage {
  readonly #items = new Map<string, string>()
  getItem = (key: string) => this.#items.get(key) ?? null
  setItem = (key: string, text: string) => void this.#items.set(key, text)
  removeItem = (key: string) => void this.#items.delete(key)
}

const YEARS = [
  { id: 'open', name: '2026', is_closed: 0 },
  { id: 'closed', name: '2025', is_closed: 1 },
]
const PERIODS = [
  { id: 'may', name: 'مايو', status: 'OPEN' },
  { id: 'april', name: 'أبريل', status: 'CLOSED' },
  { id: 'march', name: 'مارس', status: 'LOCKED' },
]

/** The server's answers for years and periods. */
let answers: { years: object; periods: object }
const success = (data: unknown) => ({ success: true, data })

beforeEach(() => {
  Object.assign(globalThis, { localStorage: new Storage(), sessionStorage: new Storage() })
  answers = { years: success(YEARS), periods: success(PERIODS) }
  mock.method(globalThis, 'fetch', async (path: string) =>
    Response.json(path.includes('accounting-periods') ? answers.periods : answers.years),
  )
  Object.assign(erpModules, {
    _selectedFiscalYear: null,
    _selectedPeriod: null,
    _cachedFiscalYearStatus: null,
  })
  Object.assign(session, { currentActiveFiscalYear: null, isViewingClosedFiscalYear: false })
})

const stored = () => [model.getSelectedFiscalYearId(), model.getSelectedPeriodId()]

it('after a change of year, no list of the previous one is left', () => {
  Object.assign(moduleData, { products: [{}], payments: [{}], dashboard: [{}] })
  model.resetFiscalRuntimeCaches()
  assert.deepEqual({ ...moduleData }, {})
})

describe('the stored selection', () => {
  for (const [year, period, reason, left] of [
    ['open', 'may', undefined, ['open', 'may']],
    ['', 'may', 'NO_SELECTION', ['', 'may']],
    ['gone', 'may', 'FISCAL_YEAR_NOT_FOUND', ['', '']],
    ['closed', 'may', 'FISCAL_YEAR_CLOSED', ['', '']],
    ['open', '', 'NO_PERIOD_SELECTED', ['open', '']],
    ['open', 'gone', 'PERIOD_NOT_FOUND', ['open', '']],
    ['open', 'april', 'PERIOD_CLOSED', ['open', '']],
    ['open', 'march', 'PERIOD_CLOSED', ['open', '']],
  ] as const)
    it(`with year "${year}" and period "${period}" is ${reason ?? 'valid'}`, async () => {
      model.setSelectedFiscalAndPeriod(year, period)
      const check = await validateActiveFiscalAndPeriod()
      assert.deepEqual([check.isValid, check.reason, stored()], [!reason, reason, left])
      assert.equal(model.hasActiveSelection(), !reason)
    })

  it('is deleted if there are no years, and kept if the server refuses the request', async () => {
    const refusal = { success: false, message: 'لا تملك الصلاحية.' }
    for (const [change, reason, left] of [
      [{ years: refusal }, 'VALIDATION_ERROR', ['open', 'may']],
      [{ periods: refusal }, 'VALIDATION_ERROR', ['open', 'may']],
      [{ years: success([]) }, 'NO_FISCAL_YEARS', ['', '']],
    ] as const) {
      answers = { years: success(YEARS), periods: success(PERIODS), ...change }
      model.setSelectedFiscalAndPeriod('open', 'may')
      const check = await validateActiveFiscalAndPeriod()
      assert.deepEqual([check.reason, stored()], [reason, left])
    }
  })

  it('belongs to one company, and is the default of a new window', () => {
    model.setSelectedFiscalAndPeriod('open', 'may')
    Object.assign(globalThis, { sessionStorage: new Storage() })
    assert.deepEqual(stored(), ['open', 'may'])
    Object.assign(session, { currentCompany: { id: 'another' } })
    assert.deepEqual(stored(), ['', ''])
    session.currentCompany = null
  })
})

it('a period chosen by hand requires its year, and invalid stored values are ignored', () => {
  model.setManualPeriodOverride('open', 'may')
  assert.deepEqual(model.getManualPeriodOverride(), { fyId: 'open', periodId: 'may' })
  for (const damaged of ['{"fyId":"open"}', '{', '7']) {
    localStorage.setItem(model.getManualPeriodOverrideKey(), damaged)
    assert.equal(model.getManualPeriodOverride(), null)
  }
  model.setManualPeriodOverride('open', 'may')
  model.setManualPeriodOverride('open')
  assert.equal(model.getManualPeriodOverride(), null)
})

it('any loaded status of a closed year prevents new records', () => {
  assert.equal(model.isCurrentFiscalYearClosed(), false)
  const closed = { is_closed: 1 }
  for (const [place, facts] of [
    [session, { isViewingClosedFiscalYear: true }],
    [session, { currentActiveFiscalYear: closed }],
    [erpModules, { _selectedFiscalYear: closed }],
    [erpModules, { _cachedFiscalYearStatus: { isViewingClosed: true } }],
    [erpModules, { _cachedFiscalYearStatus: { effectiveFiscalYear: closed } }],
  ] as const) {
    const before = { ...place }
    Object.assign(place, facts)
    assert.equal(model.isCurrentFiscalYearClosed(), true, JSON.stringify(facts))
    for (const name of Object.keys(facts)) Object.assign(place, { [name]: Reflect.get(before, name) })
  }
  assert.equal(model.isCurrentFiscalYearClosed(), false)
})
