import { storedInstant } from '../../../core/dates.ts'
import { numberOrZero } from '../../../core/numbers.ts'
import { textOf } from '../../../core/text.ts'
import { auditBy } from '../../audit/recorder.ts'
import { newRowId } from '../../db/codes.ts'
import { db } from '../../db/connections.ts'
import { findOwned, requireOwned } from '../../db/owned.ts'
import type { Ctx } from '../../http/context.ts'
import { businessDate } from '../../http/dates.ts'
import { Refusal } from '../../http/refusal.ts'
import { type RequestData, readTextField } from '../../http/requestFields.ts'
import { assertOpenFor } from '../../ledger/fiscal/postingGate.ts'
import { availableOn } from '../days.ts'
import { quantityLeaving } from '../lastPack.ts'
import { shortage } from '../leftBehind.ts'
import { moveWholeLots } from '../lots/tracking.ts'
import { assertMovable } from '../products/goods.ts'
import type { Product } from '../products/products.ts'
import { type NewStockMove, nextMoveCount, writeStockMove } from '../writer.ts'
import { withCostInYearOf } from '../yearCosts.ts'
import type { Warehouse } from './warehouses.ts'

interface Line {
  product: Product
  quantity: number
}

const SIDES = {
  source: { missing: 'مستودع المصدر غير موجود.', inactive: 'مستودع المصدر غير مفعّل.' },
  destination: { missing: 'مستودع الوجهة غير موجود.', inactive: 'مستودع الوجهة غير مفعّل.' },
}

/**
 * Moves products from one warehouse to another. Their cost stays the same, and their value moves to the other inventory
 * account.
 */
export function transferStock(ctx: Ctx, data: RequestData) {
  const { companyId } = ctx
  const date = businessDate(data.date) ?? businessDate(data.createdAt) ?? ctx.clientLocalDate
  assertOpenFor(ctx, 'STOCK', date)
  const { source, destination } = warehousesOf(companyId, data)
  const lines = linesOf(companyId, data, source.id, date)
  const move: Omit<NewStockMove, 'productId' | 'quantity' | 'unitCost' | 'number'> = {
    type: 'TRANSFER',
    warehouseId: source.id,
    destinationWarehouseId: destination.id,
    date,
    referenceType: 'TRANSFER',
    referenceId: newRowId('tr_', 'stock_moves'),
    notes: textOf(data.notes) || `تحويل مخزني من ${source.name} إلى ${destination.name}`,
    createdAt: storedInstant(data.createdAt),
  }
  const names = { fromWarehouse: source.name, toWarehouse: destination.name }

  return db.transaction(() => {
    const transferNumber = `TR-${String(nextMoveCount(companyId)).padStart(5, '0')}`
    const items = lines.map(({ product: { id: productId, name, cost_price }, quantity }, index) => {
      const number = lines.length > 1 ? `${transferNumber}-${index + 1}` : transferNumber
      const { id } = writeStockMove(ctx, {
        ...move,
        productId,
        quantity,
        unitCost: numberOrZero(cost_price),
        number,
      })
      moveWholeLots(companyId, { productId, quantity, from: source.id, to: destination.id })
      return { id, moveNumber: number, productId, productName: name, quantity }
    })
    auditBy(ctx, {
      action: 'TRANSFER_STOCK',
      module: 'INVENTORY',
      entityType: 'StockMove',
      entityId: move.referenceId,
      newValues: {
        batchMoveNumber: transferNumber,
        ...names,
        itemsCount: items.length,
        items: items.map(({ productName, quantity }) => ({ product: productName, quantity })),
      },
    })
    return {
      // Repeat the fields of the first line for callers that transfer a single product.
      ...(items[0] as (typeof items)[number]),
      success: true,
      id: move.referenceId,
      transferId: move.referenceId,
      moveNumber: transferNumber,
      batchMoveNumber: transferNumber,
      ...names,
      itemsCount: items.length,
      items,
    }
  })
}

function warehousesOf(companyId: string, data: RequestData) {
  const from = readTextField(data, 'fromWarehouseId')
  const to = readTextField(data, 'toWarehouseId')
  if (!from || !to) throw new Refusal('يجب تحديد مستودع المصدر ومستودع الوجهة.')
  if (from === to) throw new Refusal('لا يمكن التحويل لنفس المستودع. اختر مستودع وجهة مختلف.')
  return {
    source: activeWarehouse(companyId, from, 'source'),
    destination: activeWarehouse(companyId, to, 'destination'),
  }
}

export function activeWarehouse(companyId: string, id: unknown, side: keyof typeof SIDES): Warehouse {
  const warehouse = requireOwned<Warehouse>('warehouses', companyId, id, SIDES[side].missing)
  if (!warehouse.is_active) throw new Refusal(SIDES[side].inactive)
  return warehouse
}

function linesOf(companyId: string, data: RequestData, sourceId: string, date: string): Line[] {
  const single = readTextField(data, 'productId') ? [data] : []
  const sent: unknown[] = Array.isArray(data.items) && data.items.length > 0 ? data.items : single
  if (sent.length === 0) throw new Refusal('يجب تحديد صنف واحد على الأقل للتحويل.')
  const lines: Line[] = []
  for (const [index, line] of sent.entries()) {
    const { product: stored, quantity: wanted } = readLine(companyId, Object(line), index + 1)
    const product = withCostInYearOf(companyId, date, stored)
    const goods = { productId: product.id, warehouseId: sourceId, quantity: wanted }
    const quantity = quantityLeaving(companyId, goods, date)
    if (lines.some((other) => other.product.id === product.id))
      throw new Refusal(`الصنف (${product.name}) مكرر في أكثر من سطر. يرجى تعديل الكمية في سطر واحد.`)
    const available = availableOn(companyId, { productId: product.id, warehouseId: sourceId }, date)
    if (available < quantity) {
      throw shortage(
        companyId,
        { productId: product.id, warehouseId: sourceId, dateInYear: date },
        `الرصيد المتاح من الصنف (${product.name}) في مستودع المصدر (${available}) غير كافٍ لإتمام التحويل (المطلوب: ${quantity}).`,
      )
    }
    lines.push({ product, quantity })
  }
  return lines
}

function readLine(companyId: string, line: RequestData, number: number): Line {
  const productId = readTextField(line, 'productId')
  const quantity = numberOrZero(line.quantity)
  const refusal = (text: string) => new Refusal(`السطر رقم ${number}: ${text}`)
  if (!productId) throw refusal('يجب تحديد المنتج المراد تحويله.')
  if (quantity <= 0) throw refusal('كمية التحويل يجب أن تكون أكبر من الصفر.')
  const product = findOwned<Product>('products', companyId, productId)
  if (!product) throw refusal('المنتج المحدد غير موجود.')
  if (!product.is_active) throw refusal(`المنتج (${product.name}) غير مفعّل.`)
  assertMovable(product)
  return { product, quantity }
}
