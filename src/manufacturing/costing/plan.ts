import { round } from '../../../core/numbers.ts'
import type { BillComponent, MaterialLine } from './classification.ts'

/** Planned quantity and cost of one material, from the order's own line or computed from its bill. */
export interface PlannedMaterial
  extends Pick<
    MaterialLine,
    | 'material'
    | 'item_category'
    | 'notes'
    | `planned_${'' | 'base_' | 'scrap_'}quantity`
    | 'planned_unit_cost'
  > {
  /** The bill's unit; missing once the order has a plan of its own. */
  unit?: string | null
}

/** The materials for a number of batches, at today's costs. Adds up lines that name the same material. */
export function planByBill(components: readonly BillComponent[], batches: number): PlannedMaterial[] {
  const plan = new Map<string, PlannedMaterial>()
  for (const { material, unit, quantity, scrap_percentage, item_category, notes } of components) {
    const known = plan.get(material.id)
    const needed = quantity * batches
    const base = (known?.planned_base_quantity ?? 0) + needed
    const scrap = (known?.planned_scrap_quantity ?? 0) + (needed * (scrap_percentage || 0)) / 100
    plan.set(material.id, {
      material,
      unit: known?.unit || unit,
      item_category: known?.item_category === 'PACKAGING' ? 'PACKAGING' : item_category,
      notes: known?.notes || notes,
      planned_quantity: round(base + scrap, 4),
      planned_base_quantity: base,
      planned_scrap_quantity: scrap,
      planned_unit_cost: material.cost_price,
    })
  }
  return [...plan.values()]
}
