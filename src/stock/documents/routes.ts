import type { Ctx } from '../../http/context.ts'
import { endpoint } from '../../http/endpoint.ts'
import { can } from '../../http/guards.ts'
import { type Route, row } from '../../http/routes.ts'
import { assertProposedDay, cancellationDayRow } from '../../ledger/fiscal/cancellationDay.ts'
import { inActiveYear } from '../../ledger/fiscal/context.ts'
import { allowsNegativeStock } from '../negativeStock.ts'
import { capitalAccounts } from './capitalAccount.ts'
import { documentList, getDocument, requireDocument } from './documents.ts'
import { approveDocument, createDocument } from './drafts.ts'
import { postDocument } from './posting.ts'
import { reverseDocument, undoneDocument } from './reversal.ts'

const view = can('inventory.warehouse.view', 'inventory.receipt.view')
const reverse = can('inventory.receipt.post', 'inventory.receipt.edit')
const findUndone = ({ companyId, params }: Ctx) => undoneDocument(requireDocument(companyId, params.id))

export const documentRows: Route[] = [
  row(
    'GET',
    'capital-accounts',
    can('accounting.account.view'),
    endpoint(({ companyId }) => capitalAccounts(companyId)),
  ),
  row(
    'GET',
    'warehouse-documents',
    view,
    endpoint(({ companyId, query }) => {
      const { docType, status, warehouseId, fromDate, toDate } = query
      return documentList(companyId, { docType, status, warehouseId, fromDate, toDate })
    }),
  ),
  row(
    'POST',
    'warehouse-documents',
    can('inventory.receipt.create'),
    endpoint((ctx) => createDocument(ctx, ctx.body), {
      numberWords: ['quantity'],
      status: 201,
      message: 'تم إنشاء السند المخزني بنجاح.',
    }),
  ),
  row(
    'POST',
    'warehouse-documents/:id/approve',
    can('inventory.receipt.approve'),
    endpoint((ctx) => approveDocument(ctx, ctx.params.id), {
      message: 'تمت الموافقة على السند المخزني بنجاح.',
    }),
  ),
  row(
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
  row(
    'POST',
    'warehouse-documents/:id/(reverse|cancel)',
    reverse,
    endpoint(
      inActiveYear((ctx) => {
        assertProposedDay(ctx, findUndone(ctx))
        return reverseDocument(ctx, ctx.params.id, ctx.body.reason, { date: ctx.body.date })
      }),
      { message: 'تم عكس السند المخزني وإنشاء سند التسوية المقابل بنجاح.' },
    ),
  ),
  cancellationDayRow('warehouse-documents', reverse, findUndone),
  row(
    'GET',
    'warehouse-documents/:id',
    view,
    endpoint(({ companyId, params }) => getDocument(companyId, params.id), {
      missing: 'السند المخزني غير موجود.',
    }),
  ),
]
