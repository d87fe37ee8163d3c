import { round } from '../../../core/numbers.ts'
import { db } from '../../db/connections.ts'
import { updateRow } from '../../db/rows.ts'
import type { ProductionMaterialLine } from '../records.ts'
import { TOLERANCE } from '../requests.ts'
import { lineStatus, netIssued } from './materials.ts'

/** The line that sums up all issues of a material to an order. */
export const storedLine = (orderId: string, productId: string): ProductionMaterialLine | undefined =>
  db.get<ProductionMaterialLine>(
    `SELECT * FROM production_material_issues WHERE production_order_id = ? AND product_id = ?
     ORDER BY created_at, rowid LIMIT 1`,
    orderId,
    productId,
  )

type Figure = 'issued_quantity' | 'consumed_quantity' | 'returned_quantity' | 'total_cost'

type Changes = Partial<Record<Figure, number>>

/** Adds the given changes to a line, and updates its status and unit cost. No figure falls below 0. */
export const changeLine = (line: ProductionMaterialLine, changes: Changes): void =>
  updateRow('production_material_issues', line.id, changesOf(line, changes))

export function changesOf(line: ProductionMaterialLine, changes: Changes) {
  const figures = Object.entries(changes) as [Figure, number][]
  const changed: Changes = Object.fromEntries(
    figures.map(([figure, change]) => {
      const value = Math.max(0, line[figure] + change)
      return [figure, figure === 'total_cost' ? value : round(value, 4)]
    }),
  )
  const now = { ...line, ...changed }
  const left = netIssued(now)
  return {
    ...changed,
    unit_cost: left > TOLERANCE ? now.total_cost / left : line.unit_cost,
    status: lineStatus(now),
  }
}
