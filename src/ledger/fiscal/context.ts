import type { SqlClause } from '../../db/sql.ts'

export interface FiscalYear {
  id: string
  company_id: string
  name: string
  start_date: string
  end_date: string
  is_closed: number
  is_active: number
  period_frequency: string
  periods_count: number
  open_periods_count: number
}

/** The year that a request works in. While it is only viewed, nothing can be written. */
export interface EffectiveYear extends FiscalYear {
  is_viewing: boolean
}

const notBuilt = (): never => {
  throw new Error('Not built yet.')
}

export const getActiveFiscalYearRecord = (_companyId: string): FiscalYear | undefined => notBuilt()

/** `all` stands for no year at all. */
export const getEffectiveFiscalYear = (_companyId: string, _yearId?: string): EffectiveYear | undefined =>
  notBuilt()

/** Refuses a change while a closed year is viewed, and one that is dated into a closed year. */
export const assertFiscalYearOpen = (_companyId: string, _date?: string, _message?: string): void =>
  notBuilt()

export const resolveFiscalYearIdForDate = (
  _companyId: string,
  _date?: string | null,
  _preferred?: string | null,
): string | undefined => notBuilt()

/** Conditions that hold rows to one year; without a year they demand nothing. Join them with `and`. */
export const buildJournalFyClause = (_year: FiscalYear | undefined, _alias = 'je'): SqlClause => notBuilt()
export const buildStockMoveFyClause = (_year: FiscalYear | undefined, _alias = 'sm'): SqlClause => notBuilt()
export const buildDateColumnFyClause = (_year: FiscalYear | undefined, _column: string): SqlClause =>
  notBuilt()
