import { numberOrZero, round } from '../../../core/numbers.ts'
import { db } from '../../db/connections.ts'
import { and, equal } from '../../db/sql.ts'
import type { Actor } from '../access.ts'
import { unlessAll } from '../requests.ts'
import { buildReport, type ReportFilters, shareOf, totalOf } from './report.ts'

interface OrderLabor {
  order_id: string
  order_number: string
  order_status: string
  product_name: string
  product_sku: string
  bom_code: string | null
  target_quantity: number | null
  produced_quantity: number
  yield_quantity: number | null
  /** Planned cost of one batch, from the bill of materials. */
  batch_labor_cost: number | null
  labor_cost: number | null
  allocated_amount: number | null
  wip_journal_entry_id: string | null
  wip_entry_number: string | null
}

const TREATMENT =
  'تحميل الأجور المباشرة على أوامر التصنيع يتم عبر حساب الإنتاج تحت التشغيل (124000) في مقابل حساب الأجور والمصروفات الصناعية المحملة (233000) لمنع تكرار احتساب تكلفة الأجور مع مسيرات الرواتب الشهرية.'

const LABOR = "cost_type IN ('DIRECT_LABOR', 'CONVERSION_COST', 'LABOR')"

/** Planned and actual labour cost of production orders, and whether it was posted to work in progress. */
export function getManufacturingLaborReport(companyId: string, filters: ReportFilters = {}, actor?: Actor) {
  return buildReport(companyId, 'getManufacturingLaborReport', actor, (decimals) => {
    const orders = readOrders(companyId, filters).map((order) => laborOf(order, decimals))
    const totals = {
      orders_count: orders.length,
      total_planned_labor: totalOf(orders, 'planned_labor_cost', decimals),
      total_actual_labor: totalOf(orders, 'actual_labor_cost', decimals),
      total_variance: totalOf(orders, 'variance', decimals),
      total_absorbed_to_wip: totalOf(
        orders.filter(({ is_absorbed_to_wip }) => is_absorbed_to_wip),
        'actual_labor_cost',
        decimals,
      ),
      has_source_records: orders.length > 0,
    }
    const { orders_count, total_planned_labor, total_actual_labor, ...others } = totals
    const summary = {
      total_orders: orders_count,
      total_planned_labor_cost: total_planned_labor,
      total_actual_labor_cost: total_actual_labor,
      ...others,
    }
    return { orders, totals, summary, accounting_treatment_note: TREATMENT, filters }
  })
}

/** One row per order, with the latest journal entry of its labour. */
function readOrders(companyId: string, { status, date_from, date_to }: ReportFilters): OrderLabor[] {
  const { sql, params } = and(
    { sql: 'job.company_id = ?', params: [companyId] },
    { sql: 'job.labor_cost > 0 OR bom.labor_cost > 0 OR allocated.amount IS NOT NULL', params: [] },
    equal('job.status', unlessAll(status)),
    date_from ? { sql: 'job.start_date >= ?', params: [date_from] } : undefined,
    date_to ? { sql: 'job.start_date <= ?', params: [date_to] } : undefined,
  )
  return db.all<OrderLabor>(
    `SELECT job.id AS order_id, job.order_number, job.status AS order_status, product.name AS product_name,
       product.sku AS product_sku, bom.code AS bom_code, job.target_quantity,
       COALESCE(job.produced_quantity, 0) AS produced_quantity, bom.yield_quantity,
       bom.labor_cost AS batch_labor_cost, job.labor_cost, allocated.amount AS allocated_amount,
       latest.journal_entry_id AS wip_journal_entry_id, entry.entry_number AS wip_entry_number
     FROM production_orders job JOIN products product ON product.id = job.product_id
     LEFT JOIN boms bom ON bom.id = job.bom_id
     LEFT JOIN (SELECT production_order_id, SUM(amount) AS amount FROM production_cost_allocations
       WHERE ${LABOR} GROUP BY production_order_id) allocated ON allocated.production_order_id = job.id
     LEFT JOIN production_cost_allocations latest ON latest.rowid = (SELECT rowid
       FROM production_cost_allocations
       WHERE production_order_id = job.id AND journal_entry_id IS NOT NULL AND ${LABOR}
       ORDER BY created_at DESC, rowid DESC LIMIT 1)
     LEFT JOIN journal_entries entry ON entry.id = latest.journal_entry_id
     WHERE ${sql} ORDER BY job.order_number DESC`,
    ...params,
  )
}

function laborOf(order: OrderLabor, decimals: number) {
  const { yield_quantity, batch_labor_cost, labor_cost, allocated_amount, ...shown } = order
  const batches = (numberOrZero(order.target_quantity) || 1) / (numberOrZero(yield_quantity) || 1)
  const planned_labor_cost = round(numberOrZero(batch_labor_cost) * batches, decimals)
  const actual_labor_cost = round(numberOrZero(labor_cost) || numberOrZero(allocated_amount), decimals)
  const variance = round(actual_labor_cost - planned_labor_cost, decimals)
  return {
    ...shown,
    planned_labor_cost,
    actual_labor_cost,
    variance,
    variance_percentage: shareOf(variance, planned_labor_cost),
    is_absorbed_to_wip: Boolean(order.wip_journal_entry_id),
  }
}
