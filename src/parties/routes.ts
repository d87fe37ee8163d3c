import { CHOOSING_KEYS } from '../../core/permissions.ts'
import { hideFields } from '../access/hiddenFields.ts'
import { endpoint } from '../http/endpoint.ts'
import { can } from '../http/guards.ts'
import { type Route, route } from '../http/routes.ts'
import { ensureCustomerAdvanceAccount, ensureLinkedAccount } from '../ledger/chart/linked.ts'
import { CUSTOMERS, type PartyKind, SUPPLIERS } from './kinds.ts'
import { createParty, deleteParty, updateParty } from './maintenance.ts'
import { getParties, getParty } from './parties.ts'

function rowsOf(kind: PartyKind): Route[] {
  const { table, permission, balanceKeys, texts } = kind
  const view = can(`${permission}.view`)
  return [
    route(
      'GET',
      table,
      can(CHOOSING_KEYS[table]),
      endpoint((ctx) => {
        const parties = getParties(ctx.companyId, kind, ctx.query.search)
        const choices = hideFields(ctx, [`${permission}.view`], /balance|credit_limit/, parties)
        return hideFields(ctx, balanceKeys, /owed/, choices)
      }),
    ),
    route(
      'POST',
      table,
      can(`${permission}.create`),
      endpoint((ctx) => createParty(ctx, kind, ctx.body), { status: 201, message: texts.created }),
    ),
    route(
      'GET',
      `${table}/:id/account`,
      view,
      endpoint(({ companyId, params }) => ensureLinkedAccount(companyId, kind.holder, params.id), {
        missing: texts.missing,
      }),
    ),
    route(
      'GET',
      `${table}/:id`,
      view,
      endpoint(({ companyId, params }) => getParty(companyId, kind, params.id), { missing: texts.missing }),
    ),
    route(
      'PUT',
      `${table}/:id`,
      can(`${permission}.edit`),
      endpoint((ctx) => updateParty(ctx, kind, ctx.params.id, ctx.body), { message: texts.updated }),
    ),
    route(
      'DELETE',
      `${table}/:id`,
      can(`${permission}.delete`),
      endpoint((ctx) => deleteParty(ctx, kind, ctx.params.id), { message: texts.deleted }),
    ),
  ]
}

export const partyRoutes: Route[] = [
  route(
    'POST',
    'customers/:id/advance-account',
    can('sales.customer.edit'),
    endpoint(({ companyId, params }) => ensureCustomerAdvanceAccount(companyId, params.id), {
      message: 'تم إنشاء / ربط حساب الدفعات المقدمة للعميل بنجاح.',
    }),
  ),
  ...rowsOf(CUSTOMERS),
  ...rowsOf(SUPPLIERS),
]
