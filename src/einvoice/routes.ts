import { endpoint } from '../http/endpoint.ts'
import { can } from '../http/guards.ts'
import { Refusal } from '../http/refusal.ts'
import { type Route, route } from '../http/routes.ts'
import { testConnection } from './connection.ts'
import { prepareInvoiceDocument } from './document.ts'
import { cancelEtaDocument, refreshSubmissionStatus } from './documentStatus.ts'
import { assertConfirmedMissing, confirmMissing, mayBeFiled } from './filed.ts'
import { cancelScheduledSubmission, scheduleSubmission } from './schedule.ts'
import { submitInvoice } from './sending.ts'
import { getEtaSettings, updateEtaSettings } from './settings.ts'
import { getSubmissionHistory } from './submissions.ts'

interface Outcome {
  success: boolean
  message: string
}

/** Reports a result without success as a refusal. What the service has written stays. */
function refuseFailure<Result extends Outcome>(result: Result): Result {
  if (!result.success) throw new Refusal(result.message, { details: { ...(result as object) } })
  return result
}

const withOwnMessage = { message: ({ message }: { message: string }) => message }

const view = can('sales.invoice.view')
const post = can('sales.invoice.post')
const editSettings = can('settings.company.edit')

export const einvoiceRoutes: Route[] = [
  route(
    'GET',
    'eta/settings',
    can('settings.company.view'),
    endpoint(({ companyId }) => getEtaSettings(companyId)),
  ),
  route(
    'PUT',
    'eta/settings',
    editSettings,
    endpoint((ctx) => updateEtaSettings(ctx, ctx.body), {
      message: 'تم حفظ إعدادات منظومة الفاتورة الإلكترونية لمصلحة الضرائب بنجاح.',
    }),
  ),
  route(
    'POST',
    'eta/test-connection',
    editSettings,
    endpoint(async ({ companyId }) => refuseFailure(await testConnection(companyId)), withOwnMessage),
  ),
  route(
    'GET',
    'sales-invoices/:id/eta-prepare',
    view,
    endpoint(({ companyId, params }) => prepareInvoiceDocument(companyId, params.id), {
      data: ({ document, settings: { environment }, invoice }) => ({
        document,
        settings: { environment },
        mayBeFiled: mayBeFiled(invoice),
      }),
    }),
  ),
  route(
    'POST',
    'sales-invoices/:id/eta-missing',
    can('sales.invoice.post', 'sales.invoice.edit', 'sales.invoice.cancel'),
    endpoint(({ companyId, params, user }) => confirmMissing(companyId, params.id, user)),
  ),
  route(
    'GET',
    'sales-invoices/:id/eta-history',
    view,
    endpoint(({ companyId, params }) => getSubmissionHistory(companyId, params.id)),
  ),
  route(
    'POST',
    'sales-invoices/:id/eta-submit',
    post,
    endpoint(async ({ companyId, params, body, user }) => {
      assertConfirmedMissing(companyId, params.id, body.wasMissing === true)
      return refuseFailure(
        await submitInvoice(companyId, params.id, { exchangeRate: body.exchangeRate }, user),
      )
    }, withOwnMessage),
  ),
  route(
    'POST',
    'sales-invoices/:id/eta-schedule',
    post,
    endpoint((ctx) => {
      assertConfirmedMissing(ctx.companyId, ctx.params.id, ctx.body.wasMissing === true)
      return scheduleSubmission(ctx, ctx.params.id, ctx.body.scheduledAt)
    }, withOwnMessage),
  ),
  route(
    'POST',
    'eta/submissions/:id/refresh',
    post,
    endpoint(
      ({ companyId, params, user }) => refreshSubmissionStatus(companyId, params.id, user),
      withOwnMessage,
    ),
  ),
  route(
    'POST',
    'eta/submissions/:id/unschedule',
    post,
    endpoint(
      ({ companyId, params, user }) => cancelScheduledSubmission(companyId, params.id, user),
      withOwnMessage,
    ),
  ),
  route(
    'POST',
    'eta/submissions/:id/cancel-eta',
    can('sales.invoice.cancel'),
    endpoint(({ companyId, params, body, user }) => {
      const reason = typeof body.reason === 'string' ? body.reason : ''
      return cancelEtaDocument(companyId, params.id, reason, user)
    }, withOwnMessage),
  ),
]
