import { CHOOSING_KEYS } from '../../../core/permissions.ts'
import type { Ctx } from '../../http/context.ts'
import { endpoint } from '../../http/endpoint.ts'
import { can } from '../../http/guards.ts'
import { type Handler, type Route, route } from '../../http/routes.ts'
import { clearViewingFiscalYear, setActiveFiscalYear, viewFiscalYear } from './activeYear.ts'
import { closeFiscalYear, reopenFiscalYear } from './closing.ts'
import { getActiveFiscalYear, requireFiscalYear } from './context.ts'
import { generateFiscalYearPeriods } from './generation.ts'
import { validatePeriodPreClosing } from './periodReview.ts'
import {
  closeAccountingPeriod,
  type PeriodChange,
  reopenAccountingPeriod,
  toggleAccountingPeriodStatus,
} from './periodStatus.ts'
import { getAccountingPeriods, requirePeriod, updateAccountingPeriod } from './periods.ts'
import { getFiscalManagementSummary, hasValidFiscalYearConfig } from './status.ts'
import { createFiscalYear, getFiscalYears, previewPeriods, updateFiscalYear } from './years.ts'
import './companySettings.ts'
import './otherYear.ts'

const VIEW = ['accounting.account.view', 'accounting.journal.view'] as const
const canView = can(VIEW)
const canChoose = can(CHOOSING_KEYS.years)
const canCreate = can('accounting.journal.create')
const canEdit = can('accounting.journal.edit')

const changePeriod = (change: (ctx: Ctx, periodId: string) => PeriodChange): Handler =>
  endpoint((ctx) => change(ctx, ctx.params.id), {
    data: ({ period }) => period,
    message: ({ message }) => message,
  })

export const fiscalRoutes: Route[] = [
  route(
    'GET',
    'fiscal-years',
    canChoose,
    endpoint(({ companyId }) => getFiscalYears(companyId)),
  ),
  route(
    'GET',
    'fiscal-years/status',
    canChoose,
    endpoint(({ companyId, clientLocalDate }) => hasValidFiscalYearConfig(companyId, clientLocalDate)),
  ),
  route(
    'POST',
    'fiscal-years/preview-periods',
    canCreate,
    endpoint(({ body }) => previewPeriods(body), { hasOwnDateMessage: true }),
  ),
  route(
    'GET',
    'fiscal-years/active',
    canView,
    endpoint(({ companyId, clientLocalDate }) => getActiveFiscalYear(companyId, clientLocalDate) ?? null),
  ),
  route(
    'POST',
    'fiscal-years',
    canCreate,
    endpoint((ctx) => createFiscalYear(ctx, ctx.body), {
      status: 201,
      message: 'تم إنشاء السنة المالية بنجاح.',
      hasOwnDateMessage: true,
    }),
  ),
  route(
    'POST',
    'fiscal-years/:id/set-active',
    canEdit,
    endpoint((ctx) => setActiveFiscalYear(ctx, ctx.params.id), {
      message: 'تم تعيين السنة المالية كسنة نشطة افتراضية.',
    }),
  ),
  route(
    'POST',
    'fiscal-years/:id/view',
    canView,
    endpoint((ctx) => viewFiscalYear(ctx, ctx.params.id), {
      message: ({ name, is_viewing }) =>
        is_viewing
          ? `يتم الآن استعراض السنة المالية (${name}) للاطلاع فقط.`
          : 'تمت العودة إلى السنة المالية النشطة.',
    }),
  ),
  route(
    'POST',
    'fiscal-years/clear-viewing',
    canView,
    endpoint((ctx) => clearViewingFiscalYear(ctx) ?? null, {
      message: 'تمت العودة إلى السنة المالية النشطة.',
    }),
  ),
  route(
    'POST',
    'fiscal-years/:id/close',
    canEdit,
    endpoint((ctx) => closeFiscalYear(ctx, ctx.params.id), {
      message: 'تم إغلاق السنة المالية وجميع فتراتها المحاسبية بنجاح.',
    }),
  ),
  route(
    'POST',
    'fiscal-years/:id/reopen',
    canEdit,
    endpoint((ctx) => reopenFiscalYear(ctx, ctx.params.id), {
      message: 'تمت إعادة فتح السنة المالية بنجاح.',
    }),
  ),
  route(
    'POST',
    'fiscal-years/:id/generate-periods',
    canCreate,
    endpoint(
      (ctx) => generateFiscalYearPeriods(ctx, ctx.params.id, ctx.body.frequency || ctx.body.period_frequency),
      { message: ({ message }) => message },
    ),
  ),
  route(
    'GET',
    'fiscal-years/summary',
    canView,
    endpoint(({ companyId, query, clientLocalDate }) => {
      const selected = query.fiscal_year_id || query.selected_fy_id
      return getFiscalManagementSummary(companyId, selected, clientLocalDate) ?? null
    }),
  ),
  route(
    'GET',
    'fiscal-years/:id',
    canView,
    endpoint(({ companyId, params }) => requireFiscalYear(companyId, params.id)),
  ),
  route(
    'PUT',
    'fiscal-years/:id',
    canEdit,
    endpoint((ctx) => updateFiscalYear(ctx, ctx.params.id, ctx.body), {
      message: 'تم تحديث بيانات السنة المالية بنجاح.',
      hasOwnDateMessage: true,
    }),
  ),
  route(
    'GET',
    'accounting-periods',
    canChoose,
    endpoint(({ companyId, query }) =>
      getAccountingPeriods(companyId, query.fiscal_year_id || query.fiscalYearId),
    ),
  ),
  route(
    'GET',
    'accounting-periods/:id',
    canView,
    endpoint(({ companyId, params }) => requirePeriod(companyId, params.id)),
  ),
  route(
    'PUT',
    'accounting-periods/:id',
    canEdit,
    endpoint((ctx) => updateAccountingPeriod(ctx, ctx.params.id, ctx.body), {
      message: 'تم تحديث بيانات الفترة المحاسبية بنجاح.',
      hasOwnDateMessage: true,
    }),
  ),
  route(
    'GET',
    'accounting-periods/:id/pre-close-validation',
    canView,
    endpoint(({ companyId, params }) => validatePeriodPreClosing(companyId, params.id)),
  ),
  route('POST', 'accounting-periods/:id/close', canEdit, changePeriod(closeAccountingPeriod)),
  route(
    'POST',
    'accounting-periods/:id/reopen',
    canEdit,
    changePeriod((ctx, id) => reopenAccountingPeriod(ctx, id, ctx.body.reason || ctx.body.reopen_reason)),
  ),
  route(
    'POST',
    'accounting-periods/:id/toggle',
    canEdit,
    endpoint((ctx) => toggleAccountingPeriodStatus(ctx, ctx.params.id, ctx.body.status), {
      message: (result) => ('message' in result ? result.message : 'تم تحديث حالة الفترة المحاسبية بنجاح.'),
    }),
  ),
]
