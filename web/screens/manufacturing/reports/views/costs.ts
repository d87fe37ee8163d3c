/** Reports on the planned and actual costs of orders, by type and per unit. */

import { counted } from '../../../../../core/counting.ts'
import { numberOrZero } from '../../../../../core/numbers.ts'
import { badge } from '../../../../frame/index.ts'
import { type Html, html } from '../../../../kit/index.ts'
import { formatProductUnit } from '../../../stock/units.ts'
import {
  compared,
  count,
  date,
  dayOf,
  type Figure,
  measured,
  money,
  moneyOf,
  order,
  pair,
  percent,
  percentOf,
  plannedNote,
  product,
  quantity,
  quantityOf,
  share,
  sheet,
  status,
  text,
  variance,
} from '../figures.ts'
import { EFFICIENCY, orderState } from '../wording.ts'
import type { View } from './view.ts'

/**
 * Builds the completion cell that the order columns and the work in progress table share. The
 * figure is tied to producedQuantity, but its text also needs targetQuantity, so a report that
 * uses it must supply both fields on its rows. Sheets don't use this figure: they list the two
 * quantities as separate columns, which keeps them usable as numbers in a workbook.
 */
const progress = (label: string): Figure => ({
  label,
  field: 'producedQuantity',
  look: 'num',
  // The target is tested through numberOrZero first, so that a row without a usable target gets a
  // dash instead of a quantity set against nothing. With 40 produced of 100, the test 100 > 0
  // holds and the cell has 40 before the slash and 100 after it. A target of 0 gives the dash,
  // even when something was produced.
  show: ({ producedQuantity, targetQuantity }) =>
    numberOrZero(targetQuantity) > 0
      ? `${quantityOf(producedQuantity)} / ${quantityOf(targetQuantity)}`
      : '—',
})

/** The deviation from the planned cost, with its percentage. */
const orderVariance = (label: string): Figure =>
  money(label, 'varianceCost', {
    accent: 'cost',
    // This show replaces the text that money would write, because the cell needs two fields of the
    // row: the amount in bold and the percentage in a small note. The label, field and cost accent
    // still describe varianceCost alone. The amount goes through quantityOf and not moneyOf, in
    // keeping with tables that leave the currency to the cards. Sheets carry the amount and the
    // percentage in two columns of their own.
    show: ({ varianceCost, variancePercentage }) =>
      html`<b>${quantityOf(varianceCost)}</b><small class="cell-note">${percentOf(variancePercentage)}</small>`,
  })

/** One type of cost, with its planned amount and its share of the total. */
const part = (
  label: string,
  planned: string,
  actual: string,
  share: string,
  accent: Figure['accent'],
): Figure => ({
  label,
  field: actual,
  look: 'num',
  accent,
  // The three field names are looked up in the row only when the cell is drawn. They are plain
  // strings, so the compiler can't catch a misspelt one; the strict rows of the view test do.
  // Inside this function share is the name of a field and hides the imported helper of that name.
  // For an actual cost of 250, a planned one of 240 and a share of 62.5, the cell has 250 in bold,
  // then a note made from 240 with the share in brackets. The bdi element keeps the percentage
  // from being reordered within the right-to-left text.
  show: (values) => html`<b>${quantityOf(values[actual])}</b>
    ${plannedNote(values[planned], html` (<bdi>${percentOf(values[share])}</bdi>)`)}`,
})

/**
 * Serves as the show of the efficiency column in the comparison of planned and actual costs. It
 * takes two fields of the row: the note supplies the words and the status supplies only the
 * colour. The sheet of that report writes both fields out, since a workbook cell has no badge to
 * carry the status.
 */
function evaluationCell({ efficiencyStatus, evaluationNotes }: Record<string, unknown>): Html {
  // The status is used as a key into EFFICIENCY. A status that isn't in that table yields an
  // undefined tone instead of an exception, so the note still reaches the badge. String converts
  // whatever the note holds, which means that a null would be written as the word null; rows are
  // expected to bring a text.
  return badge(String(evaluationNotes), EFFICIENCY[String(efficiencyStatus)]?.tone)
}

/**
 * Leading columns of the two reports that list costs order by order. Both spread this array into
 * their own columns, so they share the same figure objects, and a change here shows in both
 * tables. The unit cost and work in progress reports don't use it, because they label the order
 * differently and put other columns beside it.
 */
const OF_ORDER = [order('رقم الأمر'), product('المنتج'), status('الحالة'), progress('الإنجاز')]

/**
 * The keys must match report keys in the registry, in the same order, because the index spreads
 * this object into the full list. Using satisfies checks each entry against View while keeping the
 * literal keys, from which ReportKey is derived. Columns may merge several amounts in one cell,
 * whereas sheets give each its own column. The two may also read different fields for one subject,
 * such as unitCost in a table and costPerGoodUnit in its sheet, so renaming a report field means
 * searching both. Sheet labels are object keys and therefore can't repeat within one sheet.
 */
export const COSTS = {
  planned_vs_actual_production_cost: {
    title: 'مقارنة تكاليف الإنتاج المخططة والفعلية',
    cards: [
      count('أوامر الإنتاج النشطة', 'ordersCount'),
      money('إجمالي التكلفة المخططة', 'totalPlannedCost', 'grey'),
      money('إجمالي التكلفة الفعلية', 'totalActualCost'),
      variance('صافي انحراف التكلفة', 'netVariance', 'variancePercentage'),
      pair('خامات مباشرة', 'totalPlannedMaterialCost', 'totalActualMaterialCost', 'blue'),
      pair('أجور مباشرة', 'totalPlannedLaborCost', 'totalActualLaborCost', 'green'),
      pair('أعباء صناعية', 'totalPlannedOverheadCost', 'totalActualOverheadCost', 'amber'),
      pair('تعبئة وتغليف', 'totalPlannedPackagingCost', 'totalActualPackagingCost', 'purple'),
      pair('هالك ومفقودات', 'totalPlannedScrapCost', 'totalScrapCost', 'red'),
      money('تكاليف مباشرة أخرى', 'totalActualOtherDirectCost'),
    ],
    columns: [
      ...OF_ORDER,
      compared('خامات مباشرة', 'plannedMaterialCost', 'actualMaterialCost'),
      compared('أجور مباشرة', 'plannedLaborCost', 'actualLaborCost'),
      compared('أعباء صناعية', 'plannedOverheadCost', 'actualOverheadCost'),
      compared('تعبئة وتغليف', 'plannedPackagingCost', 'actualPackagingCost'),
      compared('هالك ومفقودات', 'plannedScrapCost', 'actualScrapCost'),
      money('تكاليف أخرى', 'actualOtherDirectCost'),
      compared('إجمالي التكلفة', 'plannedCost', 'actualCost'),
      orderVariance('صافي الانحراف'),
      money('تكلفة الوحدة', 'unitCost'),
      text('تقييم الكفاءة', 'evaluationNotes', { show: evaluationCell }),
    ],
    sheet: sheet({
      'رقم الأمر': 'orderNumber',
      المنتج: 'productName',
      'كود الصنف': 'productSku',
      الحالة: 'status',
      'الكمية المستهدفة': 'targetQuantity',
      'الكمية المنتجة': 'producedQuantity',
      'خامات مخططة': 'plannedDirectMaterialCost',
      'خامات فعلية': 'actualDirectMaterialCost',
      'أجور مخططة': 'plannedLaborCost',
      'أجور فعلية': 'actualLaborCost',
      'أعباء مخططة': 'plannedOverheadCost',
      'أعباء فعلية': 'actualTotalOverheadCost',
      'تعبئة مخططة': 'plannedPackagingCost',
      'تعبئة فعلية': 'actualPackagingCost',
      'هالك مخطط': 'plannedScrapCost',
      'هالك فعلي': 'actualScrapCost',
      'تكاليف أخرى': 'actualOtherDirectCost',
      'إجمالي التكلفة المخططة': 'plannedCost',
      'إجمالي التكلفة الفعلية': 'actualCost',
      'صافي الانحراف': 'varianceCost',
      'نسبة الانحراف %': 'variancePercentage',
      'تكلفة الوحدة': 'costPerGoodUnit',
      'حالة الأجور': 'laborStatusLabel',
      'حالة الأعباء': 'overheadStatusLabel',
      'حالة التعبئة': 'packagingStatusLabel',
      'تقييم الكفاءة': 'efficiencyStatus',
      'ملاحظات التقييم': 'evaluationNotes',
    }),
  },
  order_cost_breakdown: {
    title: 'تفصيل بنود التكلفة لأوامر الإنتاج',
    cards: [
      count('أوامر الإنتاج النشطة', 'ordersCount'),
      money('إجمالي التكلفة المخططة', 'totalPlannedCost', 'grey'),
      money('إجمالي التكلفة الفعلية', 'grandTotalProductionCost'),
      variance('صافي الانحراف', 'netVariance', 'variancePercentage'),
      share('المواد المباشرة', 'totalMaterialCost', 'materialCostShare', 'blue'),
      share('الأجور والعمالة', 'totalLaborCost', 'laborCostShare', 'green'),
      share('الأعباء الصناعية', 'totalOverheadCost', 'overheadCostShare', 'amber'),
      share('مواد التعبئة والتغليف', 'totalPackagingCost', 'packagingCostShare', 'purple'),
      share('الهالك والتالف (فقد)', 'totalScrapCost', 'scrapCostShare', 'red'),
      money('تكاليف مباشرة أخرى', 'totalOtherDirectCost'),
    ],
    columns: [
      ...OF_ORDER,
      part('المواد المباشرة', 'plannedMaterialCost', 'materialCost', 'materialSharePercentage', 'blue'),
      part('الأجور والعمالة', 'plannedLaborCost', 'laborCost', 'laborSharePercentage', 'green'),
      part('الأعباء الصناعية', 'plannedOverheadCost', 'overheadCost', 'overheadSharePercentage', 'amber'),
      part(
        'مواد التعبئة والتغليف',
        'plannedPackagingCost',
        'packagingCost',
        'packagingSharePercentage',
        'purple',
      ),
      part('الهالك والتالف (فقد)', 'plannedScrapCost', 'scrapCost', 'scrapSharePercentage', 'red'),
      money('تكاليف أخرى', 'otherDirectCost'),
      compared('إجمالي التكلفة', 'plannedCost', 'totalCost'),
      orderVariance('صافي الانحراف'),
      money('تكلفة الوحدة', 'unitCost'),
    ],
    sheet: sheet({
      'رقم الأمر': 'orderNumber',
      المنتج: 'productName',
      'كود الصنف': 'productSku',
      الحالة: 'status',
      'الكمية المستهدفة': 'targetQuantity',
      'الكمية المنتجة': 'producedQuantity',
      'خامات مخططة': 'plannedDirectMaterialCost',
      'خامات فعلية': 'materialCost',
      'حصة الخامات %': 'materialSharePercentage',
      'أجور مخططة': 'plannedLaborCost',
      'أجور فعلية': 'laborCost',
      'حصة الأجور %': 'laborSharePercentage',
      'أعباء مخططة': 'plannedOverheadCost',
      'أعباء وآلات فعلية': 'actualOverheadCost',
      'حصة الأعباء %': 'overheadSharePercentage',
      'تعبئة مخططة': 'plannedPackagingCost',
      'مواد التعبئة فعلية': 'packagingCost',
      'حصة التعبئة %': 'packagingSharePercentage',
      'هالك مخطط': 'plannedScrapCost',
      'الهالك الفعلي': 'scrapCost',
      'حصة الهالك %': 'scrapSharePercentage',
      'تكاليف أخرى': 'otherDirectCost',
      'إجمالي التكلفة المخططة': 'plannedCost',
      'إجمالي التكلفة الفعلية': 'totalCost',
      'صافي الانحراف': 'varianceCost',
      'نسبة الانحراف %': 'variancePercentage',
      'تكلفة الوحدة': 'unitCost',
      'حالة الأجور': 'laborStatusLabel',
      'حالة الأعباء': 'overheadStatusLabel',
      'حالة التعبئة': 'packagingStatusLabel',
    }),
  },
  cost_per_finished_unit: {
    title: 'تقرير تكلفة الوحدة المنتجة',
    cards: [
      count('دفعات الإنتاج المقيمة', 'batchesEvaluated'),
      quantity('إجمالي الكمية المنتجة', 'totalProducedQuantity', 'green'),
      money('متوسط تكلفة الوحدة المرجح', 'weightedAverageUnitCost', 'blue'),
    ],
    columns: [
      order('أمر التشغيل'),
      product('المنتج التام'),
      date('تاريخ الإنجاز', 'completionDate'),
      measured('الكمية المنتجة', 'producedQuantity', 'unit'),
      money('تكلفة الوحدة المخططة', 'plannedUnitCost'),
      money('تكلفة الوحدة الفعلية', 'actualUnitCost', { isBold: true }),
      money('فارق الوحدة', 'unitCostDifference', { accent: 'cost', isBold: true }),
      percent('نسبة الحيود %', 'variancePercentage'),
      money('متوسط تكلفة الصنف WAC', 'currentMovingWac'),
      money('سعر البيع التجاري', 'catalogSalePrice'),
      money('مجمل ربح الوحدة', 'unitGrossMargin', { accent: 'profit', isBold: true }),
      percent('هامش ربح الوحدة %', 'unitGrossMarginPercentage', { isBold: true }),
    ],
    sheet: sheet({
      'أمر التشغيل': 'orderNumber',
      'حالة الأمر': ['status', orderState],
      'المنتج التام': 'productName',
      'كود المنتج': 'productSku',
      'تاريخ الإنجاز': ['completionDate', dayOf],
      الوحدة: ['unit', formatProductUnit],
      'الكمية المستهدفة': 'targetQuantity',
      'الكمية المنتجة': 'producedQuantity',
      'خامات مخططة': 'plannedMaterialCost',
      'خامات فعلية': 'actualMaterialCost',
      'أجور مخططة': 'plannedLaborCost',
      'أجور فعلية': 'actualLaborCost',
      'أعباء مخططة': 'plannedOverheadCost',
      'أعباء فعلية': 'actualOverheadCost',
      'تعبئة مخططة': 'plannedPackagingCost',
      'تعبئة فعلية': 'actualPackagingCost',
      'هالك مخطط': 'plannedScrapCost',
      'هالك فعلي': 'actualScrapCost',
      'انحراف تكلفة الهالك': 'scrapVariance',
      'إجمالي التكلفة المخططة': 'plannedTotalCost',
      'إجمالي التكلفة الفعلية': 'actualTotalCost',
      'تكلفة الوحدة المخططة': 'plannedUnitCost',
      'تكلفة الوحدة الفعلية': 'actualUnitCost',
      'فارق الوحدة': 'unitCostDifference',
      'نسبة الحيود %': 'variancePercentage',
      'متوسط تكلفة الصنف WAC': 'currentMovingWac',
      'سعر البيع التجاري': 'catalogSalePrice',
      'مجمل ربح الوحدة': 'unitGrossMargin',
      'هامش ربح الوحدة %': 'unitGrossMarginPercentage',
    }),
  },
  wip_report: {
    title: 'تقرير بضاعة تحت التشغيل ومطابقة 1250 (WIP)',
    cards: [
      count('أوامر جارية تحت التشغيل', 'openOrdersCount'),
      money('تكاليف خامات محملة', 'totalMaterialIncurred', 'blue'),
      money('تكاليف تشغيل وأعباء محملة', 'totalConversionIncurred', 'amber'),
      money('محول للمنتج التام (ممتص)', 'totalAbsorbedToFinishedGoods', 'green'),
      money('رصيد أوامر التشغيل (WIP)', 'totalWipBalance', 'purple'),
      money('رصيد كل أوامر التشغيل', 'wipOfAllOrders', 'purple'),
      money('رصيد حساب الأستاذ 1250', 'glAccount1250Balance'),
      {
        label: 'حالة المطابقة المحاسبية',
        field: 'isReconciled',
        // Which text appears depends only on isReconciled, as decided by the report; the view does
        // not compare the balances itself. The 0.00 in the green text is a fixed part of the
        // wording, not the discrepancy printed. The red text does print reconciliationDiscrepancy,
        // through moneyOf and inside bdi so that a sign or currency stays in place next to the
        // Arabic word. The colours come from the classes, as this figure has no accent.
        show: ({ isReconciled, reconciliationDiscrepancy }) =>
          isReconciled
            ? html`<span class="figure-words tone-green">متطابق تماماً ✓ (0.00)</span>`
            : html`<span class="figure-words tone-red">فارق: <bdi>${moneyOf(reconciliationDiscrepancy)}</bdi></span>`,
      },
    ],
    columns: [
      order('أمر التشغيل'),
      text('المنتج الجاري تشغيله', 'productName', { isBold: true }),
      status('الحالة'),
      date('تاريخ البدء', 'startDate'),
      text('أيام التشغيل', 'daysInProgress', {
        look: 'nowrap',
        // The number is passed to counted together with the noun for day, so the cell reads as a
        // phrase and not as a bare figure. numberOrZero comes first because counted is given a
        // number here, while the row value is untyped. The sheet keeps daysInProgress as it is,
        // which lets a workbook sort or add it.
        show: ({ daysInProgress }) => badge(counted(numberOrZero(daysInProgress), 'يوم')),
      }),
      money('تكاليف الخامات المحملة', 'materialCostIncurred'),
      money('تكاليف التشغيل والعمالة', 'conversionCostIncurred'),
      money('الممتص في المنتج التام', 'lessAbsorbedToFinishedGoods', 'green'),
      money('رصيد رأس المال تحت التشغيل (WIP)', 'currentWipBalance', { accent: 'purple', isBold: true }),
      progress('الإنجاز'),
    ],
    sheet: sheet({
      'أمر التشغيل': 'orderNumber',
      'المنتج الجاري تشغيله': 'productName',
      'كود المنتج': 'productSku',
      الحالة: ['status', orderState],
      المستودع: 'sourceWarehouseName',
      'تاريخ البدء': ['startDate', dayOf],
      'تاريخ الانتهاء المخطط': 'plannedCompletionDate',
      'أيام التشغيل': 'daysInProgress',
      'تكاليف الخامات المحملة': 'materialCostIncurred',
      'تكاليف التشغيل والعمالة': 'conversionCostIncurred',
      'الممتص في المنتج التام': 'lessAbsorbedToFinishedGoods',
      'رصيد رأس المال تحت التشغيل (WIP)': 'currentWipBalance',
      الوحدة: ['productUnit', formatProductUnit],
      'الكمية المستهدفة': 'targetQuantity',
      'الكمية المنتجة': 'producedQuantity',
    }),
  },
} satisfies Record<string, View>
