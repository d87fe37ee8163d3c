import { newRowId } from '../db/codes.ts'

/*
 * The records of manufacturing as they are stored. Ids, names of columns and codes are those of the database.
 */

/** What one batch of a product is made of, and what it costs beside its components. */
export interface Bom {
  id: string
  company_id: string
  code: string
  name: string
  finished_product_id: string
  /** What one batch gives, in `output_unit`; always above 0. */
  yield_quantity: number
  output_unit: OutputUnit
  /** A free label. Nothing is kept of earlier versions. */
  version: string
  status: 'APPROVED'
  /** At most one bill of a product is active. */
  is_active: number
  effective_from: string | null
  effective_to: string | null
  cost_center_id: string | null
  standard_labor_hours: number
  standard_machine_hours: number
  /** Said outright for a batch; where they are 0, the hours and the rates of the cost centre count. */
  labor_cost: number
  overhead_cost: number
  notes: string | null
  packaging_notes: string | null
  /** What a batch and a unit cost when the bill last gave its product a cost. */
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
  /** In per cent, on top of the quantity. */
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
  /** What overhead goes by: `LABOR_HOURS`, `MACHINE_HOURS` or `UNITS_PRODUCED`. Any other basis carries none. */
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
  /** That of the bill when the order was made or last edited. */
  bom_version: string
  product_id: string
  /** In the unit of the bill, also where the order was entered in packs. */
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
  /** Materials are issued from the source; finished goods go to the destination, which `warehouse_id` repeats. */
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
  /** What the order holds in work in progress; never below 0. Only movements change it. */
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
  /** What its bill said when it was released; missing as long as the order follows the bill. */
  planned_labor_cost: number | null
  planned_overhead_cost: number | null
  planned_labor_hours: number | null
  planned_machine_hours: number | null
  released_at: string | null
  released_by: string | null
  started_at: string | null
  completed_at: string | null
  cancelled_at: string | null
  cancelled_by: string | null
  cancellation_reason: string | null
  created_at: string
  updated_at: string
}

export type MaterialLineStatus = 'PENDING' | 'PARTIAL' | 'COMPLETED'

/** A material of an order: planned, and issued so far. */
export interface ProductionMaterialLine {
  id: string
  production_order_id: string
  product_id: string
  warehouse_id: string | null
  /** With the planned scrap; 0 for a material that was issued without having been planned. */
  planned_quantity: number
  /** The same as two, not rounded, and what one was to cost. */
  planned_base_quantity: number
  planned_scrap_quantity: number
  planned_unit_cost: number
  item_category: string | null
  issued_quantity: number
  consumed_quantity: number
  returned_quantity: number
  scrap_quantity: number
  /** What one of it has cost on average, as far as any was issued. */
  unit_cost: number
  total_cost: number
  /** What of the total has gone into finished goods. */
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

/** A cost that an order carries beside its materials. */
export interface ProductionCostAllocation {
  id: string
  company_id: string
  production_order_id: string
  cost_type: CostAllocationType
  description: string | null
  /** Hours or units, and what one of them costs. */
  quantity: number
  rate: number
  amount: number
  cost_center_id: string | null
  journal_entry_id: string | null
  notes: string | null
  allocated_by: string | null
  created_at: string
}

/** By how much an order has missed its plan when it was closed. */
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
  /** What was accepted. */
  quantity: number
  rejected_quantity: number
  unit_cost: number
  /** What the receipt has taken out of work in progress. */
  total_cost: number
  lot_number: string | null
  notes: string | null
  received_by: string | null
  /** By which its goods have come to their shelf. */
  stock_move_id: string | null
  /** The business date; `received_at` is when somebody typed it. */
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

/** How the ids of each table begin. */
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

/** A free id for a new row. */
export const newRecordId = (table: keyof typeof ID_PREFIXES): string =>
  newRowId(ID_PREFIXES[table], table, 10)
