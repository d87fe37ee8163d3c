import { CHOOSING_KEYS } from '../../../core/permissions.ts'
import { hideFields } from '../../access/hiddenFields.ts'
import type { Ctx } from '../../http/context.ts'
import { endpoint, sendFailure } from '../../http/endpoint.ts'
import { sendJson, sendSuccess } from '../../http/envelope.ts'
import { can } from '../../http/guards.ts'
import { Refusal } from '../../http/refusal.ts'
import { type Route, route } from '../../http/routes.ts'
import { getAccountHierarchy, getAccounts } from './accountList.ts'
import { getAccount } from './accounts.ts'
import { reconcileAccountBalances } from './balances.ts'
import { checkAccountDeletionSafety } from './deletion.ts'
import { canLookUp, lookupEntity } from './lookup.ts'
import { createAccount, deleteAccount, toggleAccountActive, updateAccount } from './maintenance.ts'
import { offeredPaymentAccounts } from './paymentAccounts.ts'
import { executeMergeChartOfAccounts, previewMergeChartOfAccounts, seedDefaultAccounts } from './template.ts'

const view = can('accounting.account.view')
const create = can('accounting.account.create')
const edit = can('accounting.account.edit')

/** Both paths serve the chart of accounts. */
const chartPaths = (rest = ''): string[] => [`accounts${rest}`, `chart-of-accounts${rest}`]

const ownMessage = ({ message }: { message: string }): string => message

/** Users who may only choose an account do not see its balance, which would tell the wages paid from it. */
const hideBalances = <Row extends object>(ctx: Ctx, accounts: readonly Row[]) =>
  hideFields(ctx, ['accounting.account.view', 'accounting.journal.view'], /balance|net_debit/, accounts)

const paymentAccountsFor = (ctx: Ctx) =>
  hideBalances(ctx, offeredPaymentAccounts(ctx.companyId, ctx.query.selected_account_id))

export const accountRoutes: Route[] = [
  route(
    'GET',
    'accounts/hierarchy',
    view,
    endpoint(({ companyId }) => getAccountHierarchy(companyId)),
  ),
  route(
    'POST',
    'accounts/reconcile',
    edit,
    endpoint(({ companyId }) => reconcileAccountBalances(companyId), {
      message: 'تمت مطابقة وتحديث أرصدة الخزينة والحسابات البنكية بنجاح.',
    }),
  ),
  route(
    'GET',
    chartPaths('/merge-preview'),
    view,
    endpoint(({ companyId }) => previewMergeChartOfAccounts(companyId)),
  ),
  route(
    'POST',
    chartPaths('/merge-execute'),
    edit,
    endpoint(executeMergeChartOfAccounts, { message: ownMessage }),
  ),
  route(
    'GET',
    chartPaths('/payment-eligible'),
    can(CHOOSING_KEYS.paymentAccounts),
    endpoint(paymentAccountsFor),
  ),
  route(
    'GET',
    chartPaths(),
    can(CHOOSING_KEYS.accounts),
    endpoint((ctx) => {
      const { payment_eligible, type, as_of, date } = ctx.query
      const isForPayments = payment_eligible === '1' || payment_eligible === 'true' || type === 'payment'
      return isForPayments
        ? paymentAccountsFor(ctx)
        : hideBalances(ctx, getAccounts(ctx.companyId, as_of || date))
    }),
  ),
  route(
    'POST',
    chartPaths(),
    create,
    endpoint((ctx) => createAccount(ctx, ctx.body), { status: 201, message: 'تمت إضافة الحساب بنجاح.' }),
  ),
  route(
    'GET',
    chartPaths('/:id/deletion-check'),
    view,
    endpoint(({ companyId, params }) => checkAccountDeletionSafety(companyId, params.id)),
  ),
  route(
    ['POST', 'PUT'],
    chartPaths('/:id/(toggle-active|status)'),
    edit,
    endpoint(
      (ctx) => {
        const { is_active, isActive = true } = ctx.body
        return toggleAccountActive(
          ctx,
          ctx.params.id,
          Boolean(is_active === undefined ? isActive : is_active),
        )
      },
      { message: ownMessage },
    ),
  ),
  route(
    'GET',
    'accounts/:id',
    view,
    endpoint(({ companyId, params }) => getAccount(companyId, params.id), { missing: 'الحساب غير موجود.' }),
  ),
  route(
    'PUT',
    chartPaths('/:id'),
    edit,
    endpoint((ctx) => updateAccount(ctx, ctx.params.id, ctx.body), {
      message: 'تم تحديث بيانات الحساب المالي بنجاح.',
    }),
  ),
  route('DELETE', chartPaths('/:id'), can('accounting.account.delete'), answerDeletion),
  route(
    'POST',
    chartPaths('/template'),
    create,
    endpoint(({ companyId }) => seedDefaultAccounts(companyId), { message: ownMessage }),
  ),
]

export const lookupRoutes: Route[] = [
  route('GET', 'lookup', canLookUp, endpoint(lookupEntity, { refusal: { status: 404 } })),
]

/** A refused deletion returns all reasons and whether the account can be deactivated instead. */
function answerDeletion(ctx: Ctx): void {
  try {
    const result = deleteAccount(ctx, ctx.params.id)
    sendSuccess(ctx.res, result, result.message)
  } catch (error) {
    if (error instanceof Refusal) {
      const { message, code, details } = error
      const facts = { reasons: [message], canDeactivate: false, ...details }
      sendJson(ctx.res, 400, { success: false, error: message, code, ...facts })
    } else sendFailure(ctx, error)
  }
}
