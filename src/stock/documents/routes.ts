import type { Ctx } from '../../http/context.ts'
import { endpoint } from '../../http/endpoint.ts'
import { can } from '../../http/guards.ts'
import { type Route, route } from '../../http/routes.ts'
import { assertProposedDay, cancellationDayRoute } from '../../ledger/fiscal/cancellationDay.ts'
import { inActiveYear } from '../../ledger/fiscal/context.ts'
import { allowsNegativeStock } from '../negativeStock.ts'
import { capitalAccounts } from './capitalAccount.ts'
import { documentList, getDocument, requireDocument } from './documents.ts'
import { approveDocument, createDocument, discardDocument } from './drafts.ts'
import { postDocument } from './posting.ts'
import { documentToUndo, reverseDocument } from './reversal.ts'

const view = can('inventory.warehouse.view', 'inventory.receipt.view')
const reverse = can('inventory.receipt.post', 'inventory.receipt.edit')
const findDocumentToUndo = ({ companyId, params }: Ctx) =>
  documentToUndo(requireDocument(companyId, params.id))

export const documentRoutes: Route[] = [
  route(
    'GET',
    'capital-accounts',
    can('accounting.account.view'),
    endpoint(({ companyId }) => capitalAccounts(companyId)),
  ),
  route(
    'GET',
    'warehouse-documents',
    view,
    endpoint(({ companyId, query }) => {
      const { docType, status, warehouseId, fromDate, toDate } = query
      return documentList(companyId, { docType, status, warehouseId, fromDate, toDate })
    }),
  ),
  route(
    'POST',
    'warehouse-documents',
    can('inventory.receipt.create'),
    endpoint((ctx) => createDocument(ctx, ctx.body), {
      fieldsWithOwnMessage: ['quantity'],
      status: 201,
      message: 'تم إنشاء السند المخزني بنجاح.',
    }),
  ),
  route(
    'POST',
    'warehouse-documents/:id/approve',
    can('inventory.receipt.approve'),
    endpoint((ctx) => approveDocument(ctx, ctx.params.id), {
      message: 'تمت الموافقة على السند المخزني بنجاح.',
    }),
  ),
  route(
    'POST',
    'warehouse-documents/:id/post',
    can('inventory.receipt.post'),
    endpoint(
      (ctx) => {
        const allowNegativeStock = allowsNegativeStock(ctx.companyId, 'warehouseDocument')
        return postDocument(ctx, ctx.params.id, { allowNegativeStock })
      },
      { message: ({ message }) => message },
    ),
  ),
  route(
    'POST',
    'warehouse-documents/:id/(reverse|cancel)',
    reverse,
    endpoint(
      inActiveYear((ctx) => {
        assertProposedDay(ctx, findDocumentToUndo(ctx))
        return reverseDocument(ctx, ctx.params.id, ctx.body.reason, { date: ctx.body.date })
      }),
      { message: 'تم عكس السند المخزني وإنشاء سند التسوية المقابل بنجاح.' },
    ),
  ),
  route(
    'POST',
    'warehouse-documents/:id/discard',
    reverse,
    endpoint((ctx) => discardDocument(ctx, ctx.params.id), { message: 'تم إلغاء مسودة السند المخزني.' }),
  ),
  cancellationDayRoute('warehouse-documents', reverse, findDocumentToUndo),
  route(
    'GET',
    'warehouse-documents/:id',
    view,
    endpoint(({ companyId, params }) => getDocument(companyId, params.id), {
      missing: 'السند المخزني غير موجود.',
    }),
  ),
]
