/** The last loaded movement report, and the texts that screen and print share. */
import { isolateLeftToRight } from '../../../../core/text.ts'
import type { getWarehouseMovementReport, Movement } from '../../../../src/stock/moves/movementReport.ts'
import { costText, formatMovedAt, moneyText } from '../../../engines/index.ts'
import { numberText } from '../../../frame/index.ts'

export type MovementReport = Awaited<ReturnType<typeof getWarehouseMovementReport>>
export type { Movement }

declare module '../../../kit/act.ts' {
  interface ErpModules {
    /** Loads the complete report for printing. Cleared when the fiscal year changes. */
    _currentWarehouseMovementReport?: (() => Promise<MovementReport | undefined>) | null
  }
}

export const TITLE = 'تقرير حركة وأرصدة المستودعات (Warehouse Movement & Balance Ledger)'

const LOOKS = { '+': 'text-success', '-': 'text-danger', '': 'text-soft' } as const

/**
 * The recorded quantity with the sign of its effect on stock. A transfer between two warehouses of the report
 * has no sign.
 */
function signedQuantity({ type, quantity, change_quantity: change }: Movement) {
  const sign = change > 0 ? '+' : change < 0 ? '-' : ''
  // A stocktaking records the counted quantity, so the difference is shown instead.
  const moved = type === 'ADJUSTMENT' ? Math.abs(change) : quantity
  return { text: `${sign}${numberText(moved)}`, look: LOOKS[sign] }
}

export function movementCells(move: Movement) {
  const { product_sku, unit_label } = move
  return {
    moment: formatMovedAt(move),
    number: move.move_number || '-',
    product: move.product_name,
    article: `${product_sku ? isolateLeftToRight(product_sku) : ''}${unit_label ? ` (${unit_label})` : ''}`,
    warehouse: move.warehouse_display || move.warehouse_name || '-',
    type: move.type_label || move.type,
    reference: move.reference_doc === 'MANUAL' ? 'يدوي' : move.reference_doc || '-',
    party: move.party_name || '-',
    quantity: signedQuantity(move),
    cost: costText(move.unit_cost),
    value: moneyText(move.total_value),
    balanceQuantity: numberText(move.running_quantity),
    balanceValue: moneyText(move.running_value),
  }
}
