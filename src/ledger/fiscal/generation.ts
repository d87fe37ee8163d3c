import { auditBy, logAudit } from '../../audit/recorder.ts'
import { newRowId } from '../../db/codes.ts'
import { db } from '../../db/connections.ts'
import { insertRow, updateRow } from '../../db/rows.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import { type FiscalYear, requireFiscalYear } from './context.ts'
import { type AccountingPeriod, periodsOfYear } from './periods.ts'
import {
  calculateFiscalPeriods,
  clipPeriods,
  type Frequency,
  frequencyLabel,
  type PeriodDraft,
  readFrequency,
} from './split.ts'

type YearToSplit = Pick<FiscalYear, 'id' | 'company_id' | 'start_date' | 'end_date' | 'is_closed'>

interface PeriodPlan {
  frequency: Frequency
  kept: AccountingPeriod[]
  removed: AccountingPeriod[]
  added: PeriodDraft[]
}

export interface GenerationResult {
  success: true
  generatedCount: number
  preservedCount: number
  frequency: Frequency
  totalPeriods: number
  message: string
}

export function generateFiscalYearPeriods(ctx: Ctx, yearId: string, frequency?: unknown): GenerationResult {
  const year = requireFiscalYear(ctx.companyId, yearId)
  return splitYear(year, planPeriods(year, readFrequency(frequency || year.period_frequency)), ctx)
}

/** Plans new periods for a year. Periods with entries stay, and new ones cover the remaining days. */
export function planPeriods(year: YearToSplit, frequency: Frequency): PeriodPlan {
  if (year.is_closed) {
    throw new Refusal(
      'لا يمكن توليد الفترات المحاسبية لسنة مالية مغلقة. قم بإعادة فتحها أولاً إذا لزم التعديل.',
    )
  }
  const inUse = periodsWithEntries(year.id)
  const periods = periodsOfYear(year.id)
  const kept = periods.filter(({ id }) => inUse.has(id))
  const removed = periods.filter(({ id }) => !inUse.has(id))
  const settled = removed.find(({ status }) => status !== 'OPEN')
  if (settled) {
    throw new Refusal(
      `لا يمكن إعادة توليد الفترات المحاسبية لأن الفترة (${settled.name}) مغلقة أو مقفلة نهائياً.`,
    )
  }
  const drafts = calculateFiscalPeriods(year.start_date, year.end_date, frequency)
  return { frequency, kept, removed, added: clipPeriods(drafts, kept) }
}

function periodsWithEntries(yearId: string): Set<string> {
  const rows = db.all<{ id: string }>(
    `SELECT id FROM accounting_periods period
     WHERE fiscal_year_id = ? AND EXISTS (SELECT 1 FROM journal_entries WHERE period_id = period.id)`,
    yearId,
  )
  return new Set(rows.map(({ id }) => id))
}

/** Carries out a plan. `ctx` is missing if the system itself splits the year. */
export function splitYear(year: YearToSplit, plan: PeriodPlan, ctx?: Ctx): GenerationResult {
  const { frequency, kept, removed, added } = plan
  const totalPeriods = kept.length + added.length
  db.transaction(() => {
    updateRow('fiscal_years', year.id, { period_frequency: frequency })
    for (const { id } of removed) db.run('DELETE FROM accounting_periods WHERE id = ?', id)
    insertPeriods(year, added)
    numberByDate(year.id)
    const change = {
      action: 'GENERATE_ACCOUNTING_PERIODS',
      module: 'ACCOUNTING',
      entityType: 'FiscalYear',
      entityId: year.id,
      newValues: { count: totalPeriods },
    }
    if (ctx) auditBy(ctx, change)
    else logAudit({ companyId: year.company_id, ...change })
  })
  return {
    success: true,
    generatedCount: added.length,
    preservedCount: kept.length,
    frequency,
    totalPeriods,
    message: `تم توليد الفترات المحاسبية بنجاح بنظام (${frequencyLabel(frequency)}).`,
  }
}

export function insertPeriods(year: Pick<FiscalYear, 'id' | 'company_id'>, drafts: PeriodDraft[]): void {
  for (const draft of drafts) {
    insertRow('accounting_periods', {
      id: newRowId('per_', 'accounting_periods'),
      company_id: year.company_id,
      fiscal_year_id: year.id,
      ...draft,
    })
  }
}

function numberByDate(yearId: string): void {
  db.run(
    `UPDATE accounting_periods SET period_number = (
       SELECT COUNT(*) FROM accounting_periods earlier
       WHERE earlier.fiscal_year_id = accounting_periods.fiscal_year_id
         AND earlier.start_date <= accounting_periods.start_date)
     WHERE fiscal_year_id = ?`,
    yearId,
  )
}
