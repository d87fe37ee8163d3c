import { announceBy } from '../../audit/recorder.ts'
import { settings } from '../../company/settings.ts'
import { db } from '../../db/connections.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import {
  type EffectiveYear,
  type FiscalYear,
  getActiveFiscalYear,
  makeActive,
  requireFiscalYear,
  VIEWED_YEAR,
} from './context.ts'
import { auditYear } from './years.ts'

export function setActiveFiscalYear(ctx: Ctx, yearId: string): FiscalYear {
  const { companyId } = ctx
  if (requireFiscalYear(companyId, yearId).is_closed)
    throw new Refusal('لا يمكن تعيين سنة مالية مغلقة كسنة نشطة.')
  db.transaction(() => {
    makeActive(companyId, yearId)
    settings.remove(companyId, VIEWED_YEAR)
    auditYear(ctx, 'SET_ACTIVE_FISCAL_YEAR', yearId)
  })
  return requireFiscalYear(companyId, yearId)
}

/**
 * Selects a year for viewing, for the whole company. Unless it is the active, open year, nothing can be
 * changed in the meantime.
 */
export function viewFiscalYear(ctx: Ctx, yearId: string): EffectiveYear {
  const { companyId } = ctx
  const year = requireFiscalYear(companyId, yearId)
  const isActiveAndOpen = year.is_active === 1 && year.is_closed === 0
  if (isActiveAndOpen) settings.remove(companyId, VIEWED_YEAR)
  else settings.write(companyId, VIEWED_YEAR, yearId, 'general')
  announceViewedYear(ctx, yearId)
  return { ...year, is_viewing: !isActiveAndOpen }
}

export function clearViewingFiscalYear(ctx: Ctx): FiscalYear | undefined {
  const { companyId, clientLocalDate } = ctx
  settings.remove(companyId, VIEWED_YEAR)
  announceViewedYear(ctx)
  return getActiveFiscalYear(companyId, clientLocalDate)
}

/** Notifies all pages of the company, because their lists now show another year. */
const announceViewedYear = (ctx: Ctx, entityId?: string) =>
  announceBy(ctx, { action: 'VIEW_FISCAL_YEAR', module: 'ACCOUNTING', entityType: 'FiscalYear', entityId })
