import { CHOOSING_KEYS, hasAnyKey } from '../../../core/permissions.ts'
import { hideCosts } from '../../access/hiddenFields.ts'
import { endpoint } from '../../http/endpoint.ts'
import { can } from '../../http/guards.ts'
import type { RequestData } from '../../http/requestFields.ts'
import { type Route, row } from '../../http/routes.ts'
import { createWarehouse, deleteWarehouse, toggleWarehouseActive, updateWarehouse } from './maintenance.ts'
import { getWarehouseStock, getWarehouseVoucherProducts } from './stock.ts'
import { transferStock } from './transfers.ts'
import { getWarehouse, getWarehouses } from './warehouses.ts'

const choose = can(CHOOSING_KEYS.warehouses)
const edit = can('inventory.warehouse.edit')

export const warehouseRows: Route[] = [
  row(
    'GET',
    'warehouses',
    choose,
    endpoint(({ companyId }) => getWarehouses(companyId)),
  ),
  row(
    'POST',
    'warehouses',
    can('inventory.warehouse.create'),
    endpoint((ctx) => createWarehouse(ctx, ctx.body), { status: 201, message: 'تمت إضافة المستودع بنجاح.' }),
  ),
  row(
    'GET',
    'warehouses/:id/stock',
    can('inventory.warehouse.view', 'inventory.transfer.create'),
    endpoint((ctx) => {
      const stock = getWarehouseStock(ctx.companyId, ctx.params.id, ctx.query.date)
      return hasAnyKey(ctx, ['inventory.warehouse.view']) ? stock : { items: hideCosts(ctx, stock.items) }
    }),
  ),
  row(
    'GET',
    'warehouses/:id/voucher-products',
    can(
      'inventory.warehouse.view',
      'inventory.receipt.view',
      'inventory.receipt.create',
      'inventory.transfer.create',
    ),
    endpoint((ctx) => {
      const { type, search, query, date } = ctx.query
      const asked = { type, search: search || query, date }
      return hideCosts(ctx, getWarehouseVoucherProducts(ctx.companyId, ctx.params.id, asked))
    }),
  ),
  row(
    'PATCH',
    'warehouses/:id/active',
    edit,
    endpoint((ctx) => toggleWarehouseActive(ctx, ctx.params.id, isActive(ctx.body)), {
      message: 'تم تحديث حالة المستودع بنجاح.',
    }),
  ),
  row(
    'GET',
    'warehouses/:id',
    choose,
    endpoint(({ companyId, params }) => getWarehouse(companyId, params.id), {
      missing: 'المستودع غير موجود.',
    }),
  ),
  row(
    'PUT',
    'warehouses/:id',
    edit,
    endpoint((ctx) => updateWarehouse(ctx, ctx.params.id, ctx.body), {
      message: 'تم تحديث بيانات المستودع بنجاح.',
    }),
  ),
  row(
    'DELETE',
    'warehouses/:id',
    can('inventory.warehouse.delete'),
    endpoint((ctx) => deleteWarehouse(ctx, ctx.params.id), { message: ({ message }) => message }),
  ),
  row(
    'POST',
    'stock-transfers',
    can('inventory.transfer.create'),
    endpoint((ctx) => transferStock(ctx, ctx.body), {
      numberWords: ['quantity'],
      status: 201,
      message: 'تم تنفيذ التحويل المخزني بنجاح.',
    }),
  ),
]

const isActive = (body: RequestData): boolean => Boolean(body.isActive ?? body.is_active)
