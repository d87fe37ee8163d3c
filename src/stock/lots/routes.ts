import { numberOrZero } from '../../../core/numbers.ts'
import { endpoint } from '../../http/endpoint.ts'
import { can } from '../../http/guards.ts'
import { Refusal } from '../../http/refusal.ts'
import { type Route, route } from '../../http/routes.ts'
import { getFefoAllocations } from './fefo.ts'
import { createLot, getLots, updateLotQcStatus } from './lots.ts'
import { getSerialLifecycleHistory, getSerials, registerSerial } from './serials.ts'

const view = can('inventory.product.view')
const create = can('inventory.product.create', 'inventory.product.edit')

export const lotRoutes: Route[] = [
  route(
    'GET',
    'lots/fefo',
    view,
    endpoint(({ companyId, query: { productId, warehouseId, quantity: sent } }) => {
      const quantity = numberOrZero(sent)
      if (!productId || !quantity) throw new Refusal('معرف المنتج والكمية مطلوبان.')
      return getFefoAllocations(companyId, { productId, warehouseId: warehouseId || null, quantity })
    }),
  ),
  route(
    'GET',
    'lots',
    view,
    endpoint(({ companyId, query }) =>
      getLots(companyId, {
        productId: query.productId,
        warehouseId: query.warehouseId,
        qcStatus: query.qcStatus,
        onlyAvailable: query.onlyAvailable === 'true',
        onlyExpired: query.onlyExpired === 'true',
        onlyExpiringSoon: query.onlyExpiringSoon === 'true',
      }),
    ),
  ),
  route(
    'POST',
    'lots',
    create,
    endpoint((ctx) => createLot(ctx, ctx.body), { status: 201, message: 'تم تسجيل التشغيلة بنجاح.' }),
  ),
  route(
    'PATCH',
    'lots/:id/qc',
    can('inventory.product.edit'),
    endpoint((ctx) => updateLotQcStatus(ctx, ctx.params.id, ctx.body.status, ctx.body.reason), {
      message: 'تم تحديث حالة فحص الجودة للتشغيلة بنجاح.',
    }),
  ),
  route(
    'GET',
    'serials',
    view,
    endpoint(({ companyId, query: { productId, warehouseId, status, search } }) =>
      getSerials(companyId, { productId, warehouseId, status, search }),
    ),
  ),
  route(
    'POST',
    'serials',
    create,
    endpoint((ctx) => registerSerial(ctx, ctx.body), {
      status: 201,
      message: 'تم تسجيل الرقم التسلسلي بنجاح.',
    }),
  ),
  route(
    'GET',
    'serials/:id/history',
    view,
    endpoint(({ companyId, params }) => getSerialLifecycleHistory(companyId, params.id), {
      refusal: { status: 404 },
    }),
  ),
]
