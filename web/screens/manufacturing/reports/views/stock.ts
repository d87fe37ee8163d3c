/** Reports on finished goods in stock, the stock moves of production and the profitability of products. */
import { textOf } from '../../../../../core/text.ts'
import { callOnClick, html, icon } from '../../../../kit/index.ts'
import { hasPermission } from '../../../../shell/session.ts'
import { formatProductUnit } from '../../../stock/units.ts'
import {
  code,
  coded,
  count,
  type Figure,
  measured,
  minuteOf,
  money,
  order,
  percent,
  product,
  quantity,
  sheet,
  text,
  time,
} from '../figures.ts'
import { DIRECTIONS, direction, GROSS_MARGIN, MARKUP } from '../wording.ts'
import type { View } from './view.ts'

/**
 * Kept as a constant because the movements table extends it: the column there copies its
 * properties and calls its show from within a new one. The undefined fills the place of the
 * accent, since the colour depends on the direction of each move and can't be fixed in advance.
 * The last argument sits after it and must keep that position.
 */
const movedQuantity = measured('الكمية', 'quantity', 'unit', undefined, () => 3)

/**
 * A column of buttons rather than data. It is tied to id only because a figure needs a field, and
 * it appears in the columns but not in the sheet, where a button would mean nothing and where the
 * view test rejects id fields.
 */
const openMove: Figure = {
  label: 'الإجراءات',
  field: 'id',
  look: 'table-actions',
  // Permission is asked for each time a cell is drawn, not once at load, so the answer follows the
  // current session. If it is refused, the expression gives false and no button is built. The
  // function to open is named by a string, which a rename in an editor may miss, so change both
  // together. The id goes through textOf because it is passed on as a text argument.
  show: ({ id }) =>
    hasPermission('inventory.transfer.view', 'inventory.movement.view') &&
    html`<button type="button" class="btn btn-sm btn-quiet" title="عرض تفاصيل حركة المخزون"
      ${callOnClick('openStockMovementDetailsModal', textOf(id))}>${icon('view')}عرض الحركة</button>`,
}

/**
 * Tables join what belongs together, such as a quantity with its unit, and sheets split it into
 * separate columns to keep the quantity a number. A pair in a sheet gives a field and the function
 * that writes it: minuteOf drops the seconds of moveDate, as the view test demands, and direction
 * puts the type of a move into words. GROSS_MARGIN and MARKUP are inserted in both card and column
 * labels, so the two percentages are explained alike in each place. The keys keep the order of the
 * registry.
 */
export const STOCK = {
  finished_goods_inventory_valuation: {
    title: 'تقييم مخزون المنتجات التامة الصنع',
    cards: [
      count('أصناف المنتجات التامة', 'totalFinishedProductsCount'),
      quantity('إجمالي كمية المخزون التام', 'totalFinishedStockQuantity', 'green'),
      money('التقييم المخزني الفعلي (WAC)', 'totalFinishedGoodsValuation', 'blue'),
      money('القيمة البيعية التقديرية', 'totalPotentialRevenue'),
      money('مجمل الربح التقديري الكامن', 'totalPotentialGrossMargin', 'profit'),
    ],
    columns: [
      code('كود الصنف (SKU)', 'productSku', { isBold: true }),
      text('اسم المنتج التام', 'productName', { isBold: true }),
      text('المستودع', 'warehouseName'),
      measured('الرصيد المتاح بالمخزن', 'quantityOnHand', 'unit', 'green'),
      money('متوسط التكلفة WAC', 'movingWacUnitCost'),
      money('القيمة المخزنية الإجمالية', 'totalValuation', { isBold: true }),
      money('سعر البيع بالكتالوج', 'catalogSalePrice'),
      money('القيمة البيعية المتوقعة', 'potentialRevenue'),
      money('مجمل الربح المتوقع', 'potentialGrossProfit', { accent: 'green', isBold: true }),
      percent('هامش الربح المتوقع %', 'potentialMarginPercentage', { isBold: true }),
    ],
    sheet: sheet({
      'كود الصنف (SKU)': 'productSku',
      'اسم المنتج التام': 'productName',
      المستودع: 'warehouseName',
      الوحدة: ['unit', formatProductUnit],
      'الرصيد المتاح بالمخزن': 'quantityOnHand',
      'متوسط التكلفة WAC': 'movingWacUnitCost',
      'القيمة المخزنية الإجمالية': 'totalValuation',
      'سعر البيع بالكتالوج': 'catalogSalePrice',
      'القيمة البيعية المتوقعة': 'potentialRevenue',
      'مجمل الربح المتوقع': 'potentialGrossProfit',
      'هامش الربح المتوقع %': 'potentialMarginPercentage',
    }),
  },
  manufacturing_warehouse_movements: {
    title: 'سجل الحركات المخزنية للتصنيع',
    cards: [
      count('إجمالي الحركات المسجلة', 'totalMovesCount'),
      quantity('كميات واردة (IN)', 'totalQuantityIn', 'green'),
      money('قيمة الوارد (استلام تام / مرتجع)', 'totalValueIn', 'green'),
      quantity('كميات منصرفة (OUT)', 'totalQuantityOut', 'amber'),
      money('قيمة المنصرف (صرف خامات)', 'totalValueOut', 'amber'),
    ],
    columns: [
      code('رقم السند المخزني', 'moveNumber', { isBold: true }),
      time('تاريخ ووقت الحركة', 'moveDate'),
      coded('نوع الحركة', 'type', DIRECTIONS),
      order('أمر التشغيل المرجعي'),
      product('الصنف'),
      text('المستودع', 'warehouseName'),
      {
        ...movedQuantity,
        // This show must come after the spread, since the later property wins; placed before it,
        // the copied one would remove the colour. The text is still made by the original
        // movedQuantity, so number and unit look as that figure defines them. A move of type IN is
        // wrapped in tone-green and any other type in tone-amber, the same colours as the incoming
        // and outgoing cards above the table.
        show: (values) =>
          html`<span class="tone-${values.type === 'IN' ? 'green' : 'amber'}">${movedQuantity.show(values)}</span>`,
      },
      money('تكلفة الوحدة WAC', 'unitCost'),
      money('القيمة الإجمالية للحركة', 'totalValue', { isBold: true }),
      text('المسؤول', 'createdByName'),
      text('ملاحظات', 'notes', { look: 'mfg-notes' }),
      openMove,
    ],
    sheet: sheet({
      'رقم السند المخزني': 'moveNumber',
      'تاريخ ووقت الحركة': ['moveDate', minuteOf],
      'نوع الحركة': ['type', direction],
      'أمر التشغيل المرجعي': 'orderNumber',
      الصنف: 'productName',
      'كود الصنف': 'productSku',
      المستودع: 'warehouseName',
      الوحدة: ['unit', formatProductUnit],
      الكمية: 'quantity',
      'تكلفة الوحدة WAC': 'unitCost',
      'القيمة الإجمالية للحركة': 'totalValue',
      المسؤول: 'createdByName',
      ملاحظات: 'notes',
    }),
  },
  product_profitability_and_margin: {
    title: 'تقرير ربحية المنتجات وهامش الربح الفعلي',
    cards: [
      count('المنتجات المباعة', 'productsCount'),
      quantity('إجمالي الوحدات المباعة', 'totalUnitsSold'),
      money('صافي إيرادات المبيعات', 'totalNetRevenue', 'blue'),
      money('تكلفة البضاعة المباعة (COGS)', 'totalCostOfGoodsSold'),
      money('مجمل الربح المحقق (Gross Profit)', 'totalGrossProfit', 'profit'),
      percent(`هامش الربح الإجمالي (${GROSS_MARGIN})`, 'overallGrossMarginPercentage'),
      percent(`نسبة الإضافة (${MARKUP})`, 'overallMarkupPercentage'),
      money('قيمة المخزون غير المباع (أصل متداول)', 'totalUnsoldStockValuation', 'amber'),
    ],
    columns: [
      product('المنتج'),
      text('التصنيف', 'category'),
      measured('الوحدات المباعة', 'unitsSold', 'unit'),
      money('متوسط التكلفة WAC', 'currentWacCost'),
      money('صافي إيراد المبيعات', 'netRevenue', { isBold: true }),
      money('تكلفة البضاعة المباعة (COGS)', 'costOfGoodsSold'),
      money('مجمل الربح المحقق', 'grossProfit', { accent: 'profit', isBold: true }),
      percent(`هامش الربح (${GROSS_MARGIN})`, 'grossMarginPercentage', { isBold: true }),
      percent(`نسبة الإضافة (${MARKUP})`, 'markupPercentage', { isBold: true }),
      quantity('مخزون غير مباع (كمية)', 'unsoldStockQuantity'),
      money('قيمة المخزون غير المباع (أصل)', 'unsoldStockValuation', 'amber'),
    ],
    sheet: sheet({
      المنتج: 'productName',
      التصنيف: 'category',
      'الوحدات المباعة': 'unitsSold',
      'متوسط التكلفة WAC': 'currentWacCost',
      'صافي الإيراد': 'netRevenue',
      'تكلفة المبيعات COGS': 'costOfGoodsSold',
      'مجمل الربح': 'grossProfit',
      'هامش الربح %': 'grossMarginPercentage',
      'نسبة الإضافة Markup %': 'markupPercentage',
      'مخزون غير مباع كمية': 'unsoldStockQuantity',
      'قيمة المخزون غير المباع': 'unsoldStockValuation',
    }),
  },
} satisfies Record<string, View>
