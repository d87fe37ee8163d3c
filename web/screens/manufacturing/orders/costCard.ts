/** Compares the planned and the actual costs of an order, by type. */
import { groupDigits, numberOrZero, PERCENT_DECIMALS, ratio } from '../../../../core/numbers.ts'
import type { ProductionOrderDetails } from '../../../../src/manufacturing/orders/orders.ts'
import { moneyText } from '../../../engines/index.ts'
import { badge, type Tone } from '../../../frame/index.ts'
import { type Html, html } from '../../../kit/index.ts'

type Order = ProductionOrderDetails
type Costing = Order['costing']
/** The fields of the costing that the table shows. */
type CostingField = Extract<
  keyof Costing,
  `planned${string}` | `actual${string}` | `total${string}` | `cost${string}`
>

interface CostRow {
  label: string
  planned: CostingField
  actual: CostingField
  /** The value stored on the order, used if the costing has none. */
  stored(order: Order): unknown
}

const ROWS: readonly CostRow[] = [
  {
    label: 'المواد الخام المباشرة',
    planned: 'plannedDirectMaterialCost',
    actual: 'actualDirectMaterialCost',
    stored: (order) => order.material_cost,
  },
  {
    label: 'مواد التعبئة والتغليف',
    planned: 'plannedPackagingCost',
    actual: 'actualPackagingCost',
    stored: (order) => order.packaging_cost,
  },
  {
    label: 'الأجور والعمالة المباشرة',
    planned: 'plannedLaborCost',
    actual: 'actualLaborCost',
    stored: (order) => order.labor_cost,
  },
  {
    label: 'الأعباء الصناعية غير المباشرة والتشغيل',
    planned: 'plannedOverheadCost',
    actual: 'actualTotalOverheadCost',
    stored: (order) => numberOrZero(order.overhead_cost) + numberOrZero(order.machine_cost),
  },
  {
    label: 'الهالك وتالف الإنتاج الصناعي',
    planned: 'plannedScrapCost',
    actual: 'actualScrapCost',
    stored: (order) => order.actual_scrap_cost || order.scrap_cost,
  },
  {
    label: 'تكاليف تشغيلية مباشرة أخرى',
    planned: 'plannedOtherDirectCost',
    actual: 'actualOtherDirectCost',
    stored: (order) => order.other_direct_cost,
  },
]

const TOTAL: CostRow = {
  label: 'إجمالي تكلفة أمر الإنتاج:',
  planned: 'plannedTotalCost',
  actual: 'totalActualProductionCost',
  stored: (order) => order.total_cost,
}

const UNIT: CostRow = {
  label: 'تكلفة الوحدة التامة الصالحة (Unit Cost):',
  planned: 'plannedUnitCost',
  actual: 'costPerGoodFinishedUnit',
  stored: (order) => order.unit_cost,
}

const STATES: Record<Order['status'], readonly [text: string, tone: Tone]> = {
  COMPLETED: ['تم الاحتساب والترحيل آلياً (Cost Finalized)', 'success'],
  PARTIALLY_COMPLETED: ['إنتاج جزئي - تم الحساب آلياً (Cost Calculated)', 'info'],
  IN_PROGRESS: ['قيد التشغيل وتجميع التكاليف (In Progress)', 'warning'],
  RELEASED: ['بانتظار صرف الخامات (Pending Materials)', 'quiet'],
  CANCELLED: ['أمر ملغي (Cancelled)', 'danger'],
  DRAFT: ['مسودة (Draft)', 'quiet'],
}

function figuresOf(order: Order, { planned, actual, stored }: CostRow) {
  const costing: Partial<Costing> | null = order.costing
  const plan = numberOrZero(costing?.[planned])
  const cost = numberOrZero(costing?.[actual] || stored(order))
  return { plan, cost, variance: hasBegun(order) ? cost - plan : 0 }
}

/** Orders that are cancelled or have not begun show no variance, because they have saved nothing. */
const hasBegun = ({ status, has_issued_materials, produced_quantity }: Order): boolean =>
  status !== 'CANCELLED' && (has_issued_materials || numberOrZero(produced_quantity) > 0)

export function costCard(order: Order): Html {
  const total = figuresOf(order, TOTAL)
  const unit = figuresOf(order, UNIT)
  const share = (cost: number) => `${groupDigits(ratio(cost, total.cost), PERCENT_DECIMALS)}%`
  const recovered = numberOrZero(order.costing?.recoverableScrapCost)
  return html`<div class="card-header order-section">
      <h3 class="card-title">ملخص وتوزيع تكاليف التصنيع الآلية (Automatic Manufacturing Cost Allocation)</h3>
      ${badge(...(STATES[order.status] ?? STATES.DRAFT))}
    </div>
    <div class="table-wrap"><table class="table">
      <thead><tr><th>بند التكلفة الصناعية</th><th class="num">التكلفة المخططة (Planned)</th
        ><th class="num">التكلفة الفعلية المحسوبة (Actual)</th><th class="num">الانحراف (Variance)</th><th class="num">نسبة المساهمة</th></tr></thead>
      <tbody>${ROWS.map((row) => {
        const { plan, cost, variance } = figuresOf(order, row)
        const isOver = row.actual === 'actualScrapCost' && cost > plan
        return html`<tr><td>${row.label}</td><td class="num">${moneyText(plan)}</td>
          <td class="num ${isOver && 'text-danger'}">${moneyText(cost)}</td>${varianceCell(variance)}<td class="num">${share(cost)}</td></tr>`
      })}${
        recovered > 0 &&
        html`<tr class="text-success"><td>خصم قيمة تالف مسترد ومبيعات خردة</td><td class="num">${moneyText(0)}</td>
          <td class="num">${moneyText(-recovered)}</td><td class="num">${moneyText(-recovered)}</td><td class="num">-${share(recovered)}</td></tr>`
      }</tbody>
      <tfoot>
        <tr class="total"><td>${TOTAL.label}</td><td class="num">${moneyText(total.plan)}</td><td class="num">${moneyText(total.cost)}</td>
          ${varianceCell(total.variance)}<td class="num">100.00%</td></tr>
        <tr><td>${UNIT.label}</td><td class="num">${moneyText(unit.plan)}</td><td class="num strong">${moneyText(unit.cost)}</td>
          <td colspan="2" class="text-soft">لكل قطعة تامة صالحة</td></tr>
      </tfoot>
    </table></div>
    <p class="text-soft">يتم احتساب وتحميل كافة تكاليف المواد، الأجور، والأعباء الصناعية آلياً بناءً على الحركات الفعلية ومعايير التشغيل ومراكز التكلفة دون الحاجة لإدخال يدوي.</p>`
}

const varianceCell = (variance: number): Html =>
  html`<td class="num ${variance > 0 ? 'text-danger' : 'text-success'}">${moneyText(variance)}</td>`
