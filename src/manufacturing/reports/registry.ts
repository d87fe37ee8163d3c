/** The list of all manufacturing reports. */
import { Refusal } from '../../http/refusal.ts'
import { getBomRecipeReport } from './billRecipes.ts'
import { getOrderCostBreakdown } from './costBreakdown.ts'
import { getPlannedVsActualProductionCost } from './costVariance.ts'
import type { ReportFilters } from './filters.ts'
import { getFinishedGoodsInventoryValuation } from './finishedGoods.ts'
import { getFinishedProductionQuantities } from './finishedProduction.ts'
import { getRawMaterialAvailabilityAndShortages } from './materialAvailability.ts'
import { getActualMaterialConsumption } from './materialConsumption.ts'
import { getMaterialRequirementsReport } from './materialRequirements.ts'
import { getReportFilterOptions, type ReportFilterOptions } from './options.ts'
import { getProductionOrderRegister } from './orderRegister.ts'
import { getPlannedVsActualMaterialConsumption } from './plannedConsumption.ts'
import { getManufacturingWarehouseMovements } from './productionMoves.ts'
import { getProductProfitabilityAndMargin } from './productProfitability.ts'
import type { ReportRun } from './run.ts'
import { getScrapAndLossReport } from './scrapAndLoss.ts'
import { getCostPerFinishedUnit } from './unitCosts.ts'
import { getWipReport } from './workInProgress.ts'

/** The result of a report. Some reports add further members. */
export interface ReportFindings {
  summary: object
  rows: readonly object[]
  /** Replaces the filters in the response, which otherwise contain the resolved range of days. */
  filters?: ReportFilters
}

export interface ReportCatalogEntry {
  num: number
  key: string
  title: string
  /** The group in the catalogue. */
  category: string
  icon: string
  description: string
}

export interface Report extends ReportCatalogEntry {
  /** Other keys that requests may use; `num` is accepted as well. */
  aliases: readonly string[]
  /** The heading of the report, if it differs from its title in the catalogue. */
  reportTitle?: string
  run(run: ReportRun): ReportFindings | Promise<ReportFindings>
}

export type ManufacturingReportResult<Findings extends ReportFindings = ReportFindings> = {
  reportKey: string
  reportTitle: string
  filters: ReportFilters
  filterOptions: ReportFilterOptions
} & Omit<Findings, 'filters'>

export const REPORTS: readonly Report[] = [
  {
    num: 1,
    key: 'production_order_register',
    aliases: ['production-orders'],
    title: 'سجل أوامر التشغيل ومتابعة الحالات',
    category: 'OPERATIONS',
    icon: '🏭',
    description: 'متابعة شاملة لجميع أوامر الإنتاج وحالاتها ونسب الإنجاز والتكاليف المحققة',
    run: getProductionOrderRegister,
  },
  {
    num: 2,
    key: 'bom_recipe_report',
    aliases: ['boms'],
    title: 'تقرير شجرة المنتج والوصفات القياسية (BOM)',
    category: 'ENGINEERING',
    icon: '📋',
    description: 'قوائم المواد القياسية، نسب الهالك المعتمدة، وتكلفة الدفعة والوحدة المعيارية',
    run: getBomRecipeReport,
  },
  {
    num: 3,
    key: 'material_requirements_report',
    aliases: ['material-requirements'],
    title: 'تقرير متطلبات المواد الخام لأوامر الإنتاج',
    category: 'PLANNING',
    icon: '📦',
    description: 'احتساب إجمالي وصافي الخامات ومواد التعبئة المطلوبة لتنفيذ خطة الإنتاج',
    run: getMaterialRequirementsReport,
  },
  {
    num: 4,
    key: 'raw_material_availability_and_shortages',
    aliases: ['material-availability', 'shortages'],
    title: 'تقرير توفر الخامات ونواقص الإنتاج (Shortage)',
    reportTitle: 'تقرير توفر الخامات ونواقص الإنتاج (Shortage Analysis)',
    category: 'PLANNING',
    icon: '⚠️',
    description: 'كشف نواقص المستودعات المحددة مقارنة بالمتطلبات التشغيلية ونسب التغطية',
    run: getRawMaterialAvailabilityAndShortages,
  },
  {
    num: 5,
    key: 'actual_material_consumption',
    aliases: ['material-consumption'],
    title: 'تقرير الاستهلاك الفعلي للمواد الخام',
    category: 'OPERATIONS',
    icon: '🧪',
    description: 'الكميات المنصرفة والمرتجعة والصافية وتكاليفها الفعلية المحسوبة بمتوسط التكلفة WAC',
    run: getActualMaterialConsumption,
  },
  {
    num: 6,
    key: 'finished_production_quantities',
    aliases: ['finished-goods'],
    title: 'تقرير كميات الإنتاج التام المستلم',
    category: 'OPERATIONS',
    icon: '📥',
    description: 'كميات المنتج التام المقبولة والمرفوضة المستلمة بالمستودعات مع أرقام التشغيلات (Lots)',
    run: getFinishedProductionQuantities,
  },
  {
    num: 7,
    key: 'scrap_and_loss_report',
    aliases: ['scrap'],
    title: 'تقرير الفاقد والهالك وتالف الإنتاج',
    category: 'QUALITY',
    icon: '🗑️',
    description: 'توثيق وتتبع خسائر الهالك والتالف أثناء العمليات واستلامات الفحص مع الأسباب',
    run: getScrapAndLossReport,
  },
  {
    num: 8,
    key: 'planned_vs_actual_material_consumption',
    aliases: ['planned-vs-actual-materials'],
    title: 'مقارنة الاستهلاك المخطط بالفعلي للخامات',
    category: 'VARIANCE',
    icon: '⚖️',
    description: 'تحليل كفاءة استهلاك المواد وانحرافات الكميات والتكلفة بين BOM والواقع الفعلي',
    run: getPlannedVsActualMaterialConsumption,
  },
  {
    num: 9,
    key: 'planned_vs_actual_production_cost',
    aliases: ['cost-variances'],
    title: 'مقارنة تكاليف الإنتاج المخططة والفعلية',
    category: 'COSTING',
    icon: '📈',
    description: 'تحليل شامل لانحرافات التكاليف (خامات، عمالة، أعباء، مواد تعبئة) ونسب الحيود',
    run: getPlannedVsActualProductionCost,
  },
  {
    num: 10,
    key: 'order_cost_breakdown',
    aliases: ['cost-breakdown'],
    title: 'تفصيل بنود التكلفة لأوامر الإنتاج',
    reportTitle: 'تفصيل بنود التكلفة لأوامر الإنتاج (Cost Breakdown)',
    category: 'COSTING',
    icon: '🧩',
    description: 'تحليل هيكل التكاليف المباشرة وغير المباشرة وحصة كل بند في إجمالي تكلفة الأمر',
    run: getOrderCostBreakdown,
  },
  {
    num: 11,
    key: 'cost_per_finished_unit',
    aliases: ['unit-cost'],
    title: 'تقرير تكلفة الوحدة المنتجة',
    reportTitle: 'تقرير تكلفة الوحدة المنتجة (Unit Cost Analysis)',
    category: 'COSTING',
    icon: '🏷️',
    description: 'مقارنة تكلفة الوحدة الفعلية بالمعيارية وبالسعر التجاري وهوامش الربح المقدرة',
    run: getCostPerFinishedUnit,
  },
  {
    num: 12,
    key: 'wip_report',
    aliases: ['wip'],
    title: 'تقرير بضاعة تحت التشغيل (WIP)',
    reportTitle: 'تقرير بضاعة تحت التشغيل ومطابقتها (Work In Progress - WIP)',
    category: 'ACCOUNTING',
    icon: '⏳',
    description: 'أرصدة رأس المال المستثمر في أوامر الإنتاج الجارية ومطابقتها التامة مع الحساب 1250',
    run: getWipReport,
  },
  {
    num: 13,
    key: 'finished_goods_inventory_valuation',
    aliases: ['fg-valuation'],
    title: 'تقييم مخزون المنتجات التامة الصنع',
    reportTitle: 'تقييم مخزون المنتجات التامة الصنع (FG Valuation)',
    category: 'INVENTORY',
    icon: '🏢',
    description: 'أرصدة وتقييم المنتجات التامة الصنع بالمستودعات بمتوسط التكلفة المرجح WAC',
    run: getFinishedGoodsInventoryValuation,
  },
  {
    num: 14,
    key: 'manufacturing_warehouse_movements',
    aliases: ['warehouse-movements'],
    title: 'سجل الحركات المخزنية للتصنيع',
    category: 'INVENTORY',
    icon: '🔄',
    description: 'كشف حركة المستودعات الصادرة والواردة لأوامر التشغيل مع الأسعار والأرصدة',
    run: getManufacturingWarehouseMovements,
  },
  {
    num: 15,
    key: 'product_profitability_and_margin',
    aliases: ['product-profitability', 'profitability'],
    title: 'تقرير ربحية المنتجات وهامش الربح الفعلي',
    category: 'PROFITABILITY',
    icon: '💰',
    description: 'صافي إيرادات المبيعات وتكلفة البضاعة المباعة COGS وهوامش Gross Margin ونسب Markup',
    run: getProductProfitabilityAndMargin,
  },
]

const reportOf = new Map(
  REPORTS.flatMap((report) =>
    [report.key, ...report.aliases, String(report.num)].map((name) => [name, report] as const),
  ),
)

export const getReportsCatalog = (): ReportCatalogEntry[] =>
  REPORTS.map(({ num, key, title, category, icon, description }) => ({
    num,
    key,
    title,
    category,
    icon,
    description,
  }))

/** Runs the report with this key, alias or number, and adds the values that its filters offer. */
export async function getReport(reportKey: string, run: ReportRun): Promise<ManufacturingReportResult> {
  const report = reportOf.get(reportKey)
  if (!report) throw new Refusal(`تقرير التصنيع غير معروف: ${reportKey}`)
  return {
    reportKey: report.key,
    reportTitle: report.reportTitle ?? report.title,
    filters: { ...run.filters, ...run.range },
    ...(await report.run(run)),
    filterOptions: await getReportFilterOptions(run),
  }
}
