import type { Ctx } from '../../http/context.ts'
import type { FiscalYear } from './context.ts'

export interface AccountingPeriod {
  id: string
  company_id: string
  fiscal_year_id: string
  name: string
  period_number: number
  start_date: string
  end_date: string
  status: 'OPEN' | 'CLOSED' | 'LOCKED'
}

export interface PostingPeriodOptions {
  fiscalYearId?: string | null
  periodId?: string | null
  referenceType?: string
  /** Whether a manager's consent may open a closed period. Documents of trade never ask for it. */
  withApproval?: boolean
}

/** The year and period that an entry of this date belongs to, or the refusal to post into them. */
export const validatePostingPeriod = (
  _ctx: Ctx,
  _date: string,
  _options: PostingPeriodOptions = {},
): { fiscalYear: FiscalYear; period: AccountingPeriod } => {
  throw new Error('Not built yet.')
}
