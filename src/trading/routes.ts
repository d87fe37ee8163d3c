import type { Ctx } from '../http/context.ts'
import { businessDate } from '../http/dates.ts'
import { endpoint } from '../http/endpoint.ts'
import { can, type Guard } from '../http/guards.ts'
import { decodedId, type Route, route } from '../http/routes.ts'
import { assertProposedDay, cancellationDayRoute } from '../ledger/fiscal/cancellationDay.ts'
import { inActiveYear } from '../ledger/fiscal/context.ts'
import { createExpense, expenseList } from './expenses.ts'
import { createInvoice } from './invoices/creation.ts'
import { updateInvoice } from './invoices/editing.ts'
import { invoiceToUndo } from './invoices/effects.ts'
import { findInvoice } from './invoices/invoices.ts'
import { postInvoice } from './invoices/posting.ts'
import { getInvoice, invoiceList } from './invoices/reading.ts'
import { voidInvoice } from './invoices/voiding.ts'
import { postsAtOnce } from './requests.ts'
import { cancelReturn, returnToUndo } from './returns/cancelling.ts'
import { createReturn } from './returns/creation.ts'
import { searchInvoicesForReturn } from './returns/eligibility.ts'
import { postReturn } from './returns/posting.ts'
import { getReturn, requireReturn, returnList } from './returns/reading.ts'
import { replaceReturn } from './returns/replacing.ts'
import { getInvoiceReturnableItems } from './returns/returnable.ts'
import { type DocumentKind, SIDES, type TradeSide } from './sides.ts'
import { openInvoiceKeys, voucherKeys } from './vouchers/kinds.ts'
import { openInvoices } from './vouchers/openInvoices.ts'
import { VIEW_KEYS, visibleTo } from './vouchers/visible.ts'
import { createPayment, getPayment, paymentList, voidPayment, voucherToUndo } from './vouchers/vouchers.ts'

const ANY_METHOD = ['GET', 'POST', 'PUT', 'PATCH', 'DELETE']

/** Creating and posting in one request needs both rights. */
function canCreate({ permission }: TradeSide): Guard[] {
  const post = can(`${permission}.post`)
  return [can(`${permission}.create`), (ctx) => !postsAtOnce(ctx.body) || post(ctx)]
}

/** The path of a document: "purchase-invoices". */
const pathOf = ({ table }: DocumentKind): string => table.replaceAll('_', '-')

function invoiceRoutes(side: TradeSide): Route[] {
  const { invoices, permission, word } = side
  const path = pathOf(invoices)
  const view = can(`${permission}.view`)
  const search = endpoint(({ companyId, query }) => searchInvoicesForReturn(companyId, side, query))
  const list = endpoint(({ companyId, query }) => invoiceList(companyId, side, query))
  const findDocumentToUndo = (ctx: Ctx) => {
    const invoice = findInvoice(ctx.companyId, side, decodedId(ctx))
    return invoice && invoiceToUndo(side, invoice)
  }
  return [
    route('GET', `${path}/?`, view, (ctx) =>
      ctx.query.for_return || ctx.query.forReturn ? search(ctx) : list(ctx),
    ),
    route(
      'POST',
      `${path}/?`,
      canCreate(side),
      endpoint((ctx) => createInvoice(ctx, side, ctx.body), {
        status: 201,
        message: `تم إنشاء فاتورة ال${word} بنجاح.`,
      }),
    ),
    route(
      'POST',
      `${path}/:id/post/?`,
      can(`${permission}.post`),
      endpoint((ctx) => postInvoice(ctx, side, decodedId(ctx), ctx.body), {
        message:
          side.name === 'sales'
            ? 'تم ترحيل فاتورة المبيعات وتحديث الأرصدة والقيود بنجاح.'
            : 'تم ترحيل فاتورة المشتريات وتحديث المخزون بنجاح.',
      }),
    ),
    route(
      'POST',
      `${path}/:id/(void|cancel)/?`,
      can(`${permission}.cancel`),
      endpoint(
        inActiveYear((ctx) => {
          assertProposedDay(ctx, findDocumentToUndo(ctx))
          const { reason, date, voidPayment, paymentVoidDate } = ctx.body
          const voidsPayment = Boolean(voidPayment)
          return voidInvoice(ctx, side, decodedId(ctx), reason, { date, voidsPayment, paymentVoidDate })
        }),
        {
          message: `تم إلغاء فاتورة ال${word} بنجاح.`,
        },
      ),
    ),
    cancellationDayRoute(path, can(`${permission}.cancel`), findDocumentToUndo),
    route(
      'GET',
      `${path}/:id/(returnable-items|returnable)/?`,
      view,
      endpoint((ctx) => getInvoiceReturnableItems(ctx.companyId, side, decodedId(ctx), ctx.query.replaced)),
    ),
    route(ANY_METHOD, `${path}/search/?`, view, search),
    route(
      'GET',
      `${path}/open/:id/?`,
      can(openInvoiceKeys(side)),
      endpoint((ctx) => openInvoices(ctx.companyId, side, decodedId(ctx))),
    ),
    route(
      'GET',
      `${path}/:id/?`,
      view,
      endpoint((ctx) => getInvoice(ctx.companyId, side, decodedId(ctx)), {
        missing: (ctx) => `فاتورة ال${word} (${decodedId(ctx)}) غير موجودة.`,
      }),
    ),
    route(
      'PUT',
      `${path}/:id/?`,
      can(`${permission}.edit`),
      endpoint((ctx) => updateInvoice(ctx, side, decodedId(ctx), ctx.body), {
        message: `تم تحديث فاتورة ال${word} بنجاح.`,
      }),
    ),
  ]
}

function returnRoutes(side: TradeSide): Route[] {
  const { returns, permission, word } = side
  const path = pathOf(returns)
  const findDocumentToUndo = ({ companyId, params }: Ctx) =>
    returnToUndo(side, requireReturn(companyId, side, params.id))
  const view = can(`${permission}.view`)
  return [
    route(
      'GET',
      `${path}/?`,
      view,
      endpoint(({ companyId, query }) => returnList(companyId, side, query)),
    ),
    route(
      'POST',
      `${path}/?`,
      canCreate(side),
      endpoint((ctx) => createReturn(ctx, side, ctx.body), {
        status: 201,
        message: `تم إنشاء مردود ال${word} بنجاح.`,
      }),
    ),
    route(
      'POST',
      `${path}/:id/post/?`,
      can(`${permission}.post`),
      endpoint((ctx) => postReturn(ctx, side, ctx.params.id), {
        message: `تم اعتماد وترحيل مردود ال${word} وتحديث الحسابات والمخزون بنجاح.`,
      }),
    ),
    route(
      'POST',
      `${path}/:id/(void|cancel)/?`,
      can(`${permission}.cancel`),
      endpoint(
        inActiveYear((ctx) => {
          assertProposedDay(ctx, findDocumentToUndo(ctx))
          return cancelReturn(ctx, side, ctx.params.id, ctx.body.reason, { date: ctx.body.date })
        }),
        {
          message: ({ journal_entry_id }) =>
            `تم إلغاء مردود ال${word}${journal_entry_id ? ' وعكس القيود والمخزون' : ''} بنجاح.`,
        },
      ),
    ),
    cancellationDayRoute(path, can(`${permission}.cancel`), findDocumentToUndo),
    route(
      'POST',
      `${path}/:id/replace/?`,
      [can(`${permission}.cancel`), ...canCreate(side)],
      endpoint((ctx) => replaceReturn(ctx, side, ctx.params.id, ctx.body), {
        status: 201,
        message: `تم تصحيح مردود ال${word} بنجاح.`,
      }),
    ),
    route(
      'GET',
      `${path}/returnable-items/:id/?`,
      view,
      endpoint((ctx) => getInvoiceReturnableItems(ctx.companyId, side, decodedId(ctx))),
    ),
    route(
      'GET',
      `${path}/:id/?`,
      view,
      endpoint(({ companyId, params }) => getReturn(companyId, side, params.id), {
        missing: `مردود ال${word} غير موجود.`,
      }),
    ),
  ]
}

const routesOf = (side: TradeSide): Route[] => [...invoiceRoutes(side), ...returnRoutes(side)]

export const salesRoutes: Route[] = routesOf(SIDES.sales)
export const purchaseRoutes: Route[] = routesOf(SIDES.purchases)

const viewVouchers = can(VIEW_KEYS)

export const voucherRoutes: Route[] = [
  route(
    'GET',
    'expenses',
    can('accounting.journal.view'),
    endpoint(({ companyId }) => expenseList(companyId)),
  ),
  route(
    'POST',
    'expenses',
    can('accounting.journal.create'),
    endpoint((ctx) => createExpense(ctx, ctx.body), {
      fieldsWithOwnMessage: ['amount'],
      status: 201,
      message: 'تم تسجيل المصروف وترحيل القيد بنجاح.',
    }),
  ),
  route(
    'GET',
    'payments',
    viewVouchers,
    endpoint((ctx) => paymentList(ctx.companyId, ctx.query.type, visibleTo(ctx))),
  ),
  route(
    'POST',
    'payments',
    can(voucherKeys('create')),
    endpoint((ctx) => createPayment(ctx, ctx.body), {
      fieldsWithOwnMessage: ['amount'],
      status: 201,
      message: 'تم تسجيل سند الدفع وترحيل القيد بنجاح.',
    }),
  ),
  route(
    'POST',
    'payments/:id/(void|cancel)',
    can(voucherKeys('cancel')),
    endpoint(
      inActiveYear((ctx) =>
        voidPayment(ctx, ctx.params.id, ctx.body.reason, undefined, businessDate(ctx.body.date)),
      ),
      { message: 'تم إلغاء سند الدفع بنجاح.' },
    ),
  ),
  // Voiding a sale can void its payment too, which needs no right to vouchers.
  cancellationDayRoute('payments', can(voucherKeys('cancel'), 'sales.invoice.cancel'), (ctx) => {
    const voucher = getPayment(ctx.companyId, ctx.params.id)
    return voucher && voucherToUndo(voucher)
  }),
  route(
    'GET',
    'payments/:id',
    viewVouchers,
    endpoint((ctx) => getPayment(ctx.companyId, ctx.params.id, visibleTo(ctx)), {
      missing: 'سند الدفع غير موجود.',
    }),
  ),
]
