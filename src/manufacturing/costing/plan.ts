import { round } from '../../../core/numbers.ts'
import type { BillComponent, MaterialIssue } from './classification.ts'

/** What an order plans of one material, be it on a line of its own or because its bill says so today. */
export interface PlannedMaterial
  extends Pick<
    MaterialIssue,
    | 'material'
    | 'item_category'
    | 'notes'
    | `planned_${'' | 'base_' | 'scrap_'}quantity`
    | 'planned_unit_cost'
  > {
  /** That of the bill, where it still counts. */
  unit?: string | null
}

/** What so many batches of a bill take at the costs of today. A bill may name a material in several lines. */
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
