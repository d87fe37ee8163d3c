import { round } from '../../../core/numbers.ts'
import { Refusal } from '../../http/refusal.ts'
import { getLots } from './lots.ts'

export interface LotDemand {
  productId: string
  /** Without a warehouse, lots of all warehouses are used. */
  warehouseId?: string | null
  quantity: number
  allowExpired?: boolean
}

/** The quantity to take from one lot. */
export interface LotAllocation {
  lotId: string
  lotNumber: string
  expDate: string | null
  availableInLot: number
  allocatedQuantity: number
  isExpired: boolean
}

/** Proposes the lots to take goods from, the earliest expiry date first. Reserves nothing. */
export function getFefoAllocations(companyId: string, demand: LotDemand) {
  const { productId, warehouseId = null, allowExpired = false } = demand
  const requestedQuantity = round(demand.quantity, 4)
  if (requestedQuantity <= 0) throw new Refusal('الكمية المطلوبة للتخصيص يجب أن تكون أكبر من الصفر.')

  const allocations: LotAllocation[] = []
  let missing = requestedQuantity
  for (const lot of getLots(companyId, {
    productId,
    warehouseId,
    qcStatus: 'RELEASED',
    onlyAvailable: true,
  })) {
    if (missing === 0) break
    if (lot.is_expired && !allowExpired) continue
    const availableInLot = round(lot.quantity_available, 4)
    const allocatedQuantity = Math.min(availableInLot, missing)
    missing = round(missing - allocatedQuantity, 4)
    allocations.push({
      lotId: lot.id,
      lotNumber: lot.lot_number,
      expDate: lot.exp_date,
      availableInLot,
      allocatedQuantity,
      isExpired: lot.is_expired === 1,
    })
  }
  return {
    productId,
    warehouseId,
    requestedQuantity,
    totalAllocated: round(requestedQuantity - missing, 4),
    isFullyAllocated: missing === 0,
    shortageQuantity: missing,
    allocations,
  }
}
