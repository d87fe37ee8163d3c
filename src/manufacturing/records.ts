import { newRowId } from '../db/codes.ts'

/* Rows of the manufacturing tables, with the names of their columns. */

/** A bill of materials for one batch of a product. */
export interface Bom {
  id: string
  company_id: string
  code: string
  name: string
  finished_product_id: string
  /** The quantity that one batch gives, in `output_unit`; always above 0. */
  yield_quantity: number
  output_unit: OutputUnit
  /** Free text. Earlier versions of a bill are not stored. */
  version: string
  status: 'APPROVED'
  /** At most one bill of a product is active. */
  is_active: number
  effective_from: string | null
  effective_to: string | null
  cost_center_id: string | null
  standard_labor_hours: number
  standard_machine_hours: number
  /** Entered per batch. If 0, hours times the rates of the cost centre apply. */
  labor_cost: number
  overhead_cost: number
  notes: string | null
  packaging_notes: string | null
  /** Cost of a batch and of a unit when the bill was last synchronised with its product. */
  raw_material_cost: number
  packaging_cost: number
  scrap_cost: number
  total_cost: number
  unit_cost: number
  created_at: string
  updated_at: string
}

export type OutputUnit = 'kg' | 'piece'

export type ItemCategory = 'MATERIAL' | 'PACKAGING'

export interface BomItem {
  id: string
  bom_id: string
  raw_material_id: string
  /** For one batch, without scrap. */
  quantity: number
  unit: string
  /** In percent, on top of the quantity. */
  scrap_percentage: number
  item_category: ItemCategory
  notes: string | null
}

export interface CostCenter {
  id: string
  company_id: string
  code: string
  name: string
  hourly_labor_rate: number
  hourly_machine_rate: number
  overhead_rate_per_hour: number
  /** `LABOR_HOURS`, `MACHINE_HOURS` or `UNITS_PRODUCED`. With any other value, no overhead is allocated. */
  allocation_basis: string
  is_active: number
  created_at: string
}

export type ProductionOrderStatus =
  'DRAFT' | 'RELEASED' | 'IN_PROGRESS' | 'PARTIALLY_COMPLETED' | 'COMPLETED' | 'CANCELLED'

export interface ProductionOrder {
  id: string
  company_id: string
  order_number: string
  bom_id: string
  /** The bill's version when the order was created or last edited. */
  bom_version: string
  product_id: string
  /** In the unit of the bill, even if the order was entered in packs. */
  target_quantity: number
  produced_quantity: number
  production_unit: string
  pack_quantity: number | null
  status: ProductionOrderStatus
  qc_status: 'PENDING' | QcStatus
  start_date: string
  end_date: string | null
  planned_start_date: string
  planned_completion_date: string | null
  notes: string
  /**
   * Materials come from the source warehouse, finished goods go to the destination. `warehouse_id` repeats
   * the destination.
   */
  source_warehouse_id: string | null
  destination_warehouse_id: string | null
  warehouse_id: string | null
  cost_center_id: string | null
  total_cost: number
  material_cost: number
  packaging_cost: number
  labor_cost: number
  machine_cost: number
  overhead_cost: number
  other_direct_cost: number
  scrap_cost: number
  /** Cost held in work in progress. Never below 0, and changed only by movements. */
  wip_cost: number
  unit_cost: number
  variance_cost: number
  actual_material_cost: number
  actual_labor_cost: number
  actual_machine_cost: number
  actual_overhead_cost: number
  actual_scrap_cost: number
  total_actual_cost: number
  final_unit_cost: number
  actual_labor_hours: number
  actual_machine_hours: number
  /** The bill's plan at the release; null while the order still follows its bill. */
  planned_labor_cost: number | null
  planned_overhead_cost: number | null
  planned_labor_hours: number | null
  planned_machine_hours: number | null
  released_at: string | null
  released_by: string | null
  started_at: string | null
  completed_at: string | null
  cancelled_at: string | null
  /**
   * The business date on which the order was closed or cancelled. `completed_at` and `cancelled_at` are times
   * of entry.
   */
  ended_on: string | null
  cancelled_by: string | null
  cancellation_reason: string | null
  created_at: string
  updated_at: string
}

export type MaterialLineStatus = 'PENDING' | 'PARTIAL' | 'COMPLETED'

/** One material of an order, with the sum of its issues. */
export interface ProductionMaterialLine {
  id: string
  production_order_id: string
  product_id: string
  warehouse_id: string | null
  /** Includes planned scrap; 0 for a material issued without a plan. */
  planned_quantity: number
  /** The two parts of `planned_quantity`, not rounded, and the planned cost per unit. */
  planned_base_quantity: number
  planned_scrap_quantity: number
  planned_unit_cost: number
  item_category: string | null
  issued_quantity: number
  consumed_quantity: number
  returned_quantity: number
  scrap_quantity: number
  /** Average cost per unit of what was issued; the planned cost before the first issue. */
  unit_cost: number
  total_cost: number
  /**
   * The part of `total_cost` that went into finished goods before the last receipt. The last receipt takes all that is
   * left, and its share is not added here.
   */
  used_cost: number
  lot_id: string | null
  status: MaterialLineStatus
  notes: string | null
  created_at: string
  updated_at: string | null
}

export interface ProductionMaterialReturn {
  id: string
  company_id: string
  production_order_id: string
  warehouse_id: string
  product_id: string
  quantity: number
  unit_cost: number
  total_cost: number
  stock_move_id: string | null
  notes: string | null
  returned_by: string | null
  returned_at: string
}

export type CostAllocationType = 'LABOR' | 'MACHINE' | 'OVERHEAD' | 'PACKAGING' | 'OTHER_DIRECT' | 'SCRAP'

/** A cost of an order other than its materials. */
export interface ProductionCostAllocation {
  id: string
  company_id: string
  production_order_id: string
  cost_type: CostAllocationType
  description: string | null
  /** Hours or units, and the cost of one. */
  quantity: number
  rate: number
  amount: number
  cost_center_id: string | null
  journal_entry_id: string | null
  notes: string | null
  allocated_by: string | null
  created_at: string
}

/** Deviations from the plan, recorded when an order is closed. */
export interface ProductionCostVariance {
  id: string
  production_order_id: string
  company_id: string
  material_usage_variance: number
  labor_rate_variance: number
  overhead_variance: number
  scrap_variance: number
  total_variance: number
  explanation: string | null
  calculated_at: string
}

export interface FinishedGoodsReceipt {
  id: string
  company_id: string
  production_order_id: string
  warehouse_id: string
  product_id: string
  /** The accepted quantity. */
  quantity: number
  rejected_quantity: number
  unit_cost: number
  /** The cost that the receipt took out of work in progress. */
  total_cost: number
  lot_number: string | null
  notes: string | null
  received_by: string | null
  /** The stock move that added the goods. */
  stock_move_id: string | null
  /** The business date; `received_at` is the time of entry. */
  receipt_date: string | null
  received_at: string
}

export interface ProductionScrapLog {
  id: string
  company_id: string
  production_order_id: string
  product_id: string
  quantity: number
  scrap_cost: number
  reason: string | null
  notes: string | null
  reported_by: string | null
  is_recoverable: number
  recoverable_value: number
  scrap_date: string | null
  created_at: string
}

export type QcStatus = 'PASSED' | 'PARTIAL' | 'REJECTED'

export interface QcInspection {
  id: string
  company_id: string
  production_order_id: string
  lot_id: string | null
  product_id: string
  inspected_quantity: number
  accepted_quantity: number
  rejected_quantity: number
  rework_quantity: number
  defect_category: string | null
  status: QcStatus
  notes: string | null
  inspector_id: string | null
  inspected_at: string
}

const ID_PREFIXES = {
  boms: 'bom_',
  bom_items: 'bi_',
  production_orders: 'pord_',
  production_material_issues: 'pmi_',
  production_material_returns: 'pmr_',
  production_cost_allocations: 'pca_',
  production_cost_variances: 'pcv_',
  production_finished_goods_receipts: 'pfr_',
  production_scrap_logs: 'psl_',
  qc_inspections: 'qi_',
  manufacturing_idempotency_keys: 'idemp_',
} as const

export const newRecordId = (table: keyof typeof ID_PREFIXES): string =>
  newRowId(ID_PREFIXES[table], table, 10)
