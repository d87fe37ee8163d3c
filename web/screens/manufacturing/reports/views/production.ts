/** What production has taken, made and lost. */

import { badge } from '../../../../frame/index.ts'
import { formatProductUnit } from '../../../stock/units.ts'
import {
  code,
  coded,
  count,
  counters,
  date,
  type Figure,
  measured,
  money,
  order,
  percent,
  percentOf,
  product,
  quantity,
  status,
  text,
  time,
  variance,
} from '../figures.ts'
import { EFFICIENCY, SCRAP_STATES } from '../wording.ts'
import type { View } from './view.ts'

/**
 * One list serves as both the table and the sheet of the consumption report, so adding, moving or
 * removing a figure changes the screen and the workbook together. Each figure must therefore make
 * sense in both places. The product helper takes explicit field names here because a row has two
 * products, the finished one and the material issued for it; its usual fields would not tell them
 * apart.
 */
const CONSUMPTION: readonly Figure[] = [
  order('أمر التشغيل'),
  product('المنتج التام', 'finishedProductName', 'finishedProductSku'),
  product('الخامة المصروفة', 'rawMaterialName', 'rawMaterialSku'),
  text('المستودع', 'warehouseName'),
  quantity('الكمية المخططة', 'plannedQuantity', 'grey'),
  quantity('المنصرف فعلياً', 'issuedQuantity'),
  quantity('المرتجع للمستودع', 'returnedQuantity'),
  measured('صافي المستهلك السليم', 'goodConsumedQuantity', 'unit'),
  quantity('الهالك الفعلي', 'scrapQuantity', 'red'),
  money('سعر الوحدة', 'unitCost'),
  money('تكلفة الخامات المباشرة', 'directMaterialCost', 'blue'),
  money('تكلفة الهالك', 'scrapCost', 'red'),
  money('إجمالي المنصرف', 'totalDischargedCost', { isBold: true }),
  date('تاريخ الصرف', 'consumedDate'),
]

/**
 * Also used for table and sheet alike. Planned values are grey so that the actual ones stand out,
 * and the two variances have the cost accent, which colours them by meaning instead of naming a
 * colour. The variances arrive ready in the row: nothing is subtracted here, so a change to how
 * they are worked out belongs in the report.
 */
const SCRAP: readonly Figure[] = [
  order('رقم الأمر'),
  text('المنتج التام', 'finishedProductName'),
  code('الوصفة (BOM)', 'bomCode'),
  text('الخامة / المكون', 'rawMaterialName', { isBold: true }),
  code('كود الخامة', 'rawMaterialSku'),
  text('الوحدة', 'unit', { show: ({ unit }) => formatProductUnit(unit) }),
  percent('نسبة الهالك المخططة %', 'plannedScrapPercentage'),
  quantity('كمية الهالك المخططة', 'plannedScrapQuantity', 'grey'),
  quantity('كمية الهالك الفعلية', 'actualScrapQuantity'),
  quantity('انحراف الكمية', 'scrapQuantityVariance', 'cost'),
  money('تكلفة الهالك المخططة', 'plannedScrapCost', 'grey'),
  money('تكلفة الهالك الفعلية', 'actualScrapCost'),
  money('انحراف التكلفة', 'scrapCostVariance', { accent: 'cost', isBold: true }),
  percent('نسبة الانحراف %', 'scrapVariancePercentage', {
    // Without inSheet, a sheet cell could hold the bare number. Passing the value through
    // percentOf makes the workbook show a written percentage, in the same form as other
    // percentages on the screen.
    inSheet: ({ scrapVariancePercentage }) => percentOf(scrapVariancePercentage),
  }),
  text('تقييم الهالك', 'scrapStatusLabel', {
    // Words and colour come from different fields: scrapStatusLabel is the text to read,
    // scrapStatus the key that finds the tone in SCRAP_STATES. A status without an entry there
    // leaves the tone undefined and still shows its label. The figure is tied to the label, so it
    // is the readable text and not the code that stands for this column.
    show: ({ scrapStatus, scrapStatusLabel }) =>
      badge(String(scrapStatusLabel), SCRAP_STATES[String(scrapStatus)]?.tone),
  }),
]

/**
 * Sets plan against fact for each material of an order, in quantity and in cost, and again serves
 * both table and sheet. Good consumption and scrap are kept in separate columns, each with its own
 * variance in cost, so that waste is not mistaken for heavier use. The order status is read from
 * orderStatus, not from the default field of the status helper, and efficiencyStatus is translated
 * through EFFICIENCY by coded.
 */
const MATERIAL_VARIANCE: readonly Figure[] = [
  order('رقم الأمر'),
  product('المنتج التام', 'finishedProductName', 'finishedProductSku'),
  status('حالة الأمر', 'orderStatus'),
  product('الخامة', 'rawMaterialName', 'rawMaterialSku'),
  quantity('الكمية المخططة (سليمة)', 'plannedQuantity', 'grey'),
  measured('الكمية المستهلكة الفعلية (سليمة)', 'goodConsumedQuantity', 'unit'),
  quantity('انحراف كمية الخامات', 'quantityVariance', 'cost'),
  quantity('الهالك المخطط كمية', 'plannedScrapQuantity', 'grey'),
  quantity('الهالك الفعلي كمية', 'scrapQuantity'),
  money('التكلفة المخططة للخامات', 'plannedMaterialCost', 'grey'),
  money('التكلفة الفعلية للخامات', 'actualMaterialCost'),
  money('انحراف تكلفة الخامات', 'costVariance', { accent: 'cost', isBold: true }),
  money('تكلفة الهالك المخططة', 'plannedScrapCost', 'grey'),
  money('تكلفة الهالك الفعلية', 'actualScrapCost'),
  money('انحراف تكلفة الهالك', 'scrapCostVariance', 'cost'),
  coded('تقييم الكفاءة', 'efficiencyStatus', EFFICIENCY),
]

/**
 * Cards read the summary of a report, while columns read its rows, so a name such as
 * totalScrapCost belongs to the first and scrapCost to the second. Keys follow the order of the
 * registry. Each triple given to counters holds a field, a tone and a word, which puts the
 * favourable, unfavourable and pending counts on a single card. An accent of cost marks amounts
 * where a rise is bad, as with the rejection rate; a colour name is used where the tone should
 * stay the same whatever the value.
 */
export const PRODUCTION = {
  actual_material_consumption: {
    title: 'تقرير الاستهلاك الفعلي للمواد الخام',
    cards: [
      count('سندات صرف المواد المنفذة', 'totalIssuesCount'),
      quantity('استهلاك الخامات السليمة', 'totalGoodConsumedQuantity', 'green'),
      quantity('كميات الهالك المنصرفة', 'totalScrapQuantity', 'red'),
      money('التكلفة المخططة القياسية', 'totalPlannedCost', 'grey'),
      money('تكلفة الخامات المباشرة الفعلية', 'totalDirectMaterialCost', 'blue'),
      money('تكلفة الهالك الصناعي الفعلي', 'totalScrapCost', 'red'),
      money('إجمالي المنصرف من المستودع', 'totalDischargedCost'),
      money('صافي انحراف تكلفة الخامات', 'netVariance', 'cost'),
    ],
    columns: CONSUMPTION,
    sheet: CONSUMPTION,
  },
  finished_production_quantities: {
    title: 'تقرير كميات الإنتاج التام المستلم',
    cards: [
      count('سندات استلام الإنتاج التام', 'receiptsCount'),
      quantity('الكميات المقبولة السليمة', 'totalAcceptedQuantity', 'green'),
      quantity('الكميات المرفوضة والتالفة', 'totalRejectedQuantity', 'red'),
      percent('معدل التلف الإجمالي', 'rejectionRate', 'cost'),
      money('إجمالي تقييم الإنتاج المستلم', 'totalValuation', 'blue'),
    ],
    columns: [
      order('أمر التشغيل'),
      status('حالة الأمر', 'orderStatus'),
      time('تاريخ الاستلام', 'receivedAt'),
      product('المنتج التام'),
      text('المستودع', 'warehouseName'),
      measured('الكمية المقبولة', 'acceptedQuantity', 'unit', 'green'),
      quantity('الكمية المرفوضة', 'rejectedQuantity', 'cost'),
      money('تكلفة الوحدة', 'unitCost'),
      money('إجمالي التكلفة', 'totalCost', { isBold: true }),
      code('رقم التشغيلة (Lot)', 'lotNumber'),
      text('المسؤول', 'receivedByName'),
      text('ملاحظات', 'notes', { look: 'mfg-notes' }),
    ],
  },
  scrap_and_loss_report: {
    title: 'تقرير الفاقد والهالك وتالف الإنتاج',
    cards: [
      count('أوامر الإنتاج المفحوصة', 'totalOrdersEvaluated'),
      money('تكلفة الهالك المخططة', 'totalPlannedScrapCost', 'grey'),
      money('تكلفة الهالك الفعلية', 'totalActualScrapCost', 'red'),
      variance('صافي انحراف تكلفة الهالك', 'netScrapCostVariance', 'scrapCostVariancePercentage'),
      quantity('كمية الهالك المخططة', 'totalPlannedScrapQuantity', 'grey'),
      quantity('كمية الهالك الفعلية', 'totalActualScrapQuantity', 'red'),
      quantity('انحراف كمية الهالك', 'netScrapQuantityVariance', 'cost'),
      count('حالات الهالك المسجلة', 'totalLossIncidents'),
    ],
    columns: SCRAP,
    sheet: SCRAP,
  },
  planned_vs_actual_material_consumption: {
    title: 'مقارنة الاستهلاك المخطط بالفعلي للخامات',
    cards: [
      count('البنود المفحوصة', 'itemsEvaluated'),
      money('تكلفة الخامات المخططة', 'totalPlannedCost', 'grey'),
      money('تكلفة الخامات الفعلية', 'totalActualCost', 'blue'),
      money('تكلفة الهالك المخططة', 'totalPlannedScrapCost', 'grey'),
      money('تكلفة الهالك الفعلية', 'totalActualScrapCost', 'red'),
      money('صافي انحراف تكلفة الخامات', 'netVarianceCost', 'cost'),
      counters(
        'وفر / زيادة / معلقة',
        ['favorableCount', 'green', 'وفر'],
        ['unfavorableCount', 'red', 'زيادة'],
        ['pendingCount', 'grey', 'معلقة'],
      ),
    ],
    columns: MATERIAL_VARIANCE,
    sheet: MATERIAL_VARIANCE,
  },
} satisfies Record<string, View>
