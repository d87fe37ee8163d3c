import { readNumber } from '../../../core/numbers.ts'
import { existingUserId } from '../../company/users.ts'
import { db } from '../../db/connections.ts'
import { insertRow } from '../../db/rows.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import type { RequestData } from '../../http/requestFields.ts'
import { causeOf, rememberStockBefore } from '../../stock/transactionChanges.ts'
import { newRecordId, type ProductionMaterialLine } from '../records.ts'
import { quantityText, readField, readOptionalAmount, readTextField, TOLERANCE } from '../requests.ts'
import { storedLine } from './lines.ts'
import { netWithoutScrap } from './materials.ts'
import { type Movement, postOrderMovement } from './movement.ts'
import { addToOrder, type ProductionOrderDetails } from './orders.ts'
import { takeFromWip } from './wip.ts'

interface Scrap {
  line: ProductionMaterialLine
  quantity: number
  cost: number
  /** The value that can still be recovered; undefined if there is none. */
  recoverable: number | undefined
  reason: string
  notes: string
}

const SCRAP: Movement<Scrap, object> = {
  operation: 'SCRAP_RECORD',
  statuses: ['IN_PROGRESS', 'PARTIALLY_COMPLETED'],
  wrongStatus: ({ status }) => `لا يمكن تسجيل هالك لأمر إنتاج بحالة (${status}).`,
  dateFields: ['date', 'scrapDate'],
  read(_ctx, order, data) {
    const productId = readTextField(data, 'productId')
    if (!productId) throw new Refusal('يجب تحديد الصنف المراد تسجيل الهالك له.')
    const quantity = readNumber(data.quantity)
    if (!(quantity > 0)) throw new Refusal('كمية الهالك يجب أن تكون رقماً أكبر من الصفر.')
    const line = scrappedLine(order, productId, quantity)
    const unitCost = readOptionalAmount(data, 'unitCost') ?? line.unit_cost
    const cost = readOptionalAmount(data, 'scrapCost') ?? quantity * unitCost
    const reason = readTextField(data, 'reason') || 'هالك وتالف إنتاجي'
    const notes = readTextField(data, 'notes')
    return { line, quantity, cost, recoverable: recoverableValue(data, cost), reason, notes }
  },
  write(ctx, order, { line, quantity, cost, recoverable = 0, ...scrap }, date) {
    const { id, product_id: productId, warehouse_id } = line
    db.run(
      `UPDATE production_material_issues SET scrap_quantity = scrap_quantity + ?, updated_at = datetime('now')
       WHERE id = ?`,
      quantity,
      id,
    )
    insertRow('production_scrap_logs', {
      id: newRecordId('production_scrap_logs'),
      company_id: ctx.companyId,
      production_order_id: order.id,
      product_id: productId,
      quantity,
      scrap_cost: cost,
      reason: scrap.reason,
      notes: scrap.notes,
      reported_by: existingUserId(ctx.user.id),
      is_recoverable: recoverable > 0,
      recoverable_value: recoverable,
      scrap_date: date,
      last_move: db.get<{ row: number }>('SELECT IFNULL(MAX(rowid), 0) AS row FROM stock_moves')?.row,
    })
    addToOrder(order.id, { scrap_cost: cost, actual_scrap_cost: cost })
    const warehouseId = warehouse_id ?? order.source_warehouse_id
    // Recoverable scrap debits the stock account but has no stock move. The settlement corrects that account
    // for products that are registered here.
    rememberStockBefore(causeOf(ctx, date), productId)
    takeFromWip(ctx, order, { event: 'RECOVERABLE_SCRAP', amount: recoverable, date, warehouseId })
    takeFromWip(ctx, order, { event: 'SCRAP_EXPENSE', amount: cost - recoverable, date })
    return { productId, quantity, scrapCost: cost, reason: scrap.reason }
  },
  event: 'PROD_SCRAP_RECORD',
  details: (scrapped) => scrapped,
  changesCosts: true,
}

/**
 * Records material lost in production. Stock does not change, because the material left it when it was
 * issued.
 */
export const recordScrapAndLoss = (ctx: Ctx, orderId: string, data: RequestData): ProductionOrderDetails =>
  postOrderMovement(ctx, orderId, SCRAP, data)

function scrappedLine(
  { id }: ProductionOrderDetails,
  productId: string,
  quantity: number,
): ProductionMaterialLine {
  const line = storedLine(id, productId)
  if (!line) throw new Refusal('المادة المحددة غير مسجلة في بنود صرف أمر الإنتاج.')
  const open = netWithoutScrap(line)
  if (quantity <= open + TOLERANCE) return line
  throw new Refusal(
    `كمية الهالك (${quantityText(quantity)}) أكبر من صافي الكمية المتاحة بالتشغيل (${quantityText(open)}) للصنف.`,
  )
}

/** `isRecoverable` decides if it is sent, otherwise a value above 0 or the wording of reason and notes. */
function recoverableValue(data: RequestData, cost: number): number | undefined {
  const flag = readField(data, 'isRecoverable')
  const value = readOptionalAmount(data, 'recoverableValue') ?? 0
  const isRecoverable =
    flag === undefined || flag === null || flag === ''
      ? value > 0 || mentionsRecovery(readTextField(data, 'reason'), readTextField(data, 'notes'))
      : [true, 1, '1', 'true'].includes(flag as string)
  return isRecoverable ? Math.min(value || cost, cost) : undefined
}

const NOT_RECOVERED =
  /(?<!\p{L})(?:غير|ليست?|لا|بدون|دون)\s+(?:\p{L}+\s+)?\p{L}*مسترد|(?:un|non|not|ir|no|without)[\s-]*(?:recoverable|salvage)/iu

export const mentionsRecovery = (reason: string, notes = ''): boolean =>
  (/مسترد|recoverable|salvage/i.test(reason) && !NOT_RECOVERED.test(reason)) ||
  (notes.includes('مسترد') && !NOT_RECOVERED.test(notes))
