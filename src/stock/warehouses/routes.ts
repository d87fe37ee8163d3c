import { CHOOSING_KEYS, hasAnyKey } from '../../../core/permissions.ts'
import { hideCosts } from '../../access/hiddenFields.ts'
import { endpoint } from '../../http/endpoint.ts'
import { can } from '../../http/guards.ts'
import type { RequestData } from '../../http/requestFields.ts'
import { type Route, route } from '../../http/routes.ts'
import { createWarehouse, deleteWarehouse, toggleWarehouseActive, updateWarehouse } from './maintenance.ts'
import { getWarehouseStock, getWarehouseVoucherProducts } from './stock.ts'
import { transferStock } from './transfers.ts'
import { getWarehouse, getWarehouses } from './warehouses.ts'

const choose = can(CHOOSING_KEYS.warehouses)
const edit = can('inventory.warehouse.edit')

export const warehouseRoutes: Route[] = [
  route(
    'GET',
    'warehouses',
    choose,
    endpoint(({ companyId }) => getWarehouses(companyId)),
  ),
  route(
    'POST',
    'warehouses',
    can('inventory.warehouse.create'),
    endpoint((ctx) => createWarehouse(ctx, ctx.body), { status: 201, message: 'تمت إضافة المستودع بنجاح.' }),
  ),
  route(
    'GET',
    'warehouses/:id/stock',
    can('inventory.warehouse.view', 'inventory.transfer.create'),
    endpoint((ctx) => {
      const stock = getWarehouseStock(ctx.companyId, ctx.params.id, ctx.query.date)
      return hasAnyKey(ctx, ['inventory.warehouse.view']) ? stock : { items: hideCosts(ctx, stock.items) }
    }),
  ),
  route(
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
  route(
    'PATCH',
    'warehouses/:id/active',
    edit,
    endpoint((ctx) => toggleWarehouseActive(ctx, ctx.params.id, isActive(ctx.body)), {
      message: 'تم تحديث حالة المستودع بنجاح.',
    }),
  ),
  route(
    'GET',
    'warehouses/:id',
    choose,
    endpoint(({ companyId, params }) => getWarehouse(companyId, params.id), {
      missing: 'المستودع غير موجود.',
    }),
  ),
  route(
    'PUT',
    'warehouses/:id',
    edit,
    endpoint((ctx) => updateWarehouse(ctx, ctx.params.id, ctx.body), {
      message: 'تم تحديث بيانات المستودع بنجاح.',
    }),
  ),
  route(
    'DELETE',
    'warehouses/:id',
    can('inventory.warehouse.delete'),
    endpoint((ctx) => deleteWarehouse(ctx, ctx.params.id), { message: ({ message }) => message }),
  ),
  route(
    'POST',
    'stock-transfers',
    can('inventory.transfer.create'),
    endpoint((ctx) => transferStock(ctx, ctx.body), {
      fieldsWithOwnMessage: ['quantity'],
      status: 201,
      message: 'تم تنفيذ التحويل المخزني بنجاح.',
    }),
  ),
]

const isActive = (body: RequestData): boolean => Boolean(body.isActive ?? body.is_active)
