import { CHOOSING_KEYS } from '../../../core/permissions.ts'
import { hideCosts } from '../../access/hiddenFields.ts'
import { endpoint } from '../../http/endpoint.ts'
import { can } from '../../http/guards.ts'
import { type Route, route } from '../../http/routes.ts'
import { flatMapInTurns } from '../../http/turns.ts'
import { createProduct } from './creation.ts'
import { getLowStockProducts } from './lowStock.ts'
import { deleteProduct, toggleProductActive, updateProduct } from './maintenance.ts'
import { correctOpeningGoods } from './openingCorrection.ts'
import { openingGoods } from './openingGoods.ts'
import { getProduct, MISSING_PRODUCT, productPortions } from './products.ts'

const view = can('inventory.product.view')
const edit = can('inventory.product.edit')
const CORRECTED = 'تم تصحيح الرصيد الافتتاحي وقيد الفرق في الدفاتر.'

export const productRoutes: Route[] = [
  route(
    'GET',
    'products',
    can(CHOOSING_KEYS.products),
    endpoint((ctx) => {
      const { search, category, item_type, itemType, type } = ctx.query
      const filter = { search, category, itemTypes: item_type || itemType || type }
      return flatMapInTurns(productPortions(ctx.companyId, filter), (portion) => hideCosts(ctx, portion))
    }),
  ),
  route(
    'POST',
    'products',
    can('inventory.product.create'),
    endpoint((ctx) => createProduct(ctx, ctx.body), { status: 201, message: 'تمت إضافة المنتج بنجاح.' }),
  ),
  route(
    'PATCH',
    'products/:id/active',
    edit,
    endpoint((ctx) => toggleProductActive(ctx, ctx.params.id, ctx.body.isActive === true), {
      message: ({ is_active }) => (is_active ? 'تم تنشيط المنتج بنجاح.' : 'تم أرشفة/تعطيل المنتج بنجاح.'),
    }),
  ),
  route(
    'GET',
    'products/:id',
    view,
    endpoint(({ companyId, params }) => getProduct(companyId, params.id), { missing: MISSING_PRODUCT }),
  ),
  route(
    'PUT',
    'products/:id',
    edit,
    endpoint((ctx) => updateProduct(ctx, ctx.params.id, ctx.body), {
      fieldsWithOwnMessage: ['cost_price', 'sale_price', 'min_quantity'],
      message: 'تم تحديث بيانات المنتج بنجاح.',
    }),
  ),
  route(
    'DELETE',
    'products/:id',
    can('inventory.product.delete'),
    endpoint((ctx) => deleteProduct(ctx, ctx.params.id), { message: ({ message }) => message }),
  ),
  route(
    'GET',
    'products/:id/opening-goods',
    view,
    endpoint(({ companyId, params }) => openingGoods(companyId, { productId: params.id })),
  ),
  route(
    'POST',
    'products/:id/opening-goods',
    edit,
    endpoint((ctx) => correctOpeningGoods(ctx, { productId: ctx.params.id }, ctx.body.lines), {
      message: CORRECTED,
    }),
  ),
  route(
    'GET',
    'warehouse-documents/:id/opening-goods',
    can('inventory.warehouse.view', 'inventory.receipt.view'),
    endpoint(({ companyId, params }) => openingGoods(companyId, { documentId: params.id })),
  ),
  route(
    'POST',
    'warehouse-documents/:id/opening-goods',
    can('inventory.receipt.post'),
    endpoint((ctx) => correctOpeningGoods(ctx, { documentId: ctx.params.id }, ctx.body.lines), {
      message: CORRECTED,
    }),
  ),
  route(
    'GET',
    'inventory/low-stock',
    view,
    endpoint(({ companyId }) => getLowStockProducts(companyId)),
  ),
]
