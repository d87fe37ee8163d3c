/** The list of production orders, with their progress and next steps. */
import { ORDER_STATES } from '../../../../core/choices.ts'
import type { ProductionOrderSummary } from '../../../../src/manufacturing/orders/orders.ts'
import {
  badge,
  defineList,
  numberText,
  type RowAction,
  textWithNote,
  type Words,
} from '../../../frame/index.ts'
import { type Html, html } from '../../../kit/index.ts'
import { formatProductUnit } from '../../stock/units.ts'
import { type Progress, progressOf, type Step, stageBadge, stepsOf } from './progress.ts'

/**
 * Only the members that the list shows. Orders have about a hundred, and the list reads all members of each
 * row.
 */
type Listed = Progress &
  Pick<
    ProductionOrderSummary,
    | 'id'
    | 'order_number'
    | 'bom_version'
    | 'bom_name'
    | 'product_name'
    | 'product_unit'
    | 'source_warehouse_name'
    | 'finished_warehouse_name'
    | 'status'
    | 'start_date'
  > & { quantity: number; hasMaterials: boolean }

function toListed(order: ProductionOrderSummary): Listed {
  const progress = progressOf(order)
  return {
    ...progress,
    quantity: progress.target,
    hasMaterials: order.has_issued_materials,
    id: order.id,
    order_number: order.order_number,
    bom_version: order.bom_version,
    bom_name: order.bom_name,
    product_name: order.product_name,
    product_unit: order.product_unit,
    source_warehouse_name: order.source_warehouse_name,
    finished_warehouse_name: order.finished_warehouse_name,
    status: order.status,
    start_date: order.start_date,
  }
}

/** For print and workbooks, which have no badges. */
const STATES: Words = Object.fromEntries(
  Object.entries(ORDER_STATES).map(([state, text]) => [state, { text }]),
)

defineList<Listed>({
  name: 'production_orders',
  searchPlaceholder: 'ابحث برقم أمر الإنتاج أو اسم الوصفة...',
  searchConfig: { nameFields: ['bom_name'], codeFields: ['order_number'] },
  sortDefaultField: 'order_number',
  sortDefaultDir: 'desc',
  sortFields: {
    order_number: 'رقم أمر الإنتاج',
    bom_name: 'وصفة التصنيع / المنتج',
    quantity: 'الكمية المطلوبة',
    status: 'حالة الأمر',
    start_date: 'تاريخ البدء',
  },
  sortTypes: { status: 'text' },
  printTitle: 'سجل أوامر الإنتاج والتصنيع',
  printSubtitle: 'أوامر التشغيل واستنزاف الخامات والمنتجات التامة',
  outputRights: null,
  filenamePrefix: 'أوامر_الإنتاج',
  prepareRow: (order) => toListed(order as unknown as ProductionOrderSummary),
  columns: [
    {
      key: 'order_number',
      label: 'رقم الأمر',
      type: 'code',
      look: 'strong nowrap',
      cell: ({ order_number, bom_version }) =>
        html`${order_number}${bom_version && html`<br><span class="badge">v${bom_version}</span>`}`,
    },
    {
      key: 'bom_name',
      label: { table: 'وصفة التصنيع والمنتج', print: 'الوصفة', workbook: 'وصفة التصنيع' },
      empty: '-',
      cell: ({ bom_name, product_name }) => textWithNote(bom_name || '-', product_name),
    },
    {
      key: 'quantity',
      label: { table: 'الكمية المستهدفة', print: 'الكمية', workbook: 'الكمية المطلوبة' },
      type: 'quantity',
      total: true,
      cell: ({ target, product_unit }) =>
        html`<bdi><b>${numberText(target)}</b> <small>${formatProductUnit(product_unit)}</small></bdi>`,
    },
    { key: 'progress', label: { table: 'المنجز والمتبقي' }, cell: progressCell },
    {
      key: 'warehouses',
      label: { table: 'المستودعات (صرف / استلام)' },
      cell: ({ source_warehouse_name: source, finished_warehouse_name: destination }) =>
        html`<small>من: ${source || 'الرئيسي'}<br>إلى: ${destination || source || 'الرئيسي'}</small>`,
    },
    {
      key: 'status',
      label: 'الحالة',
      words: STATES,
      look: 'order-state',
      cell: (order) => badge(...stageBadge(order)),
    },
    { key: 'start_date', label: 'تاريخ البدء', type: 'date', empty: '-', look: 'nowrap' },
  ],
  actions: (order) => {
    const steps = stepsOf(order)
    return [
      {
        text: 'تفاصيل',
        tooltip: 'عرض تفاصيل أمر الإنتاج وجدول الاحتياجات',
        icon: 'view',
        call: 'openProductionOrderDetailsModal',
        args: [order.id],
      },
      ...steps.map((step, i) => actionFor(step, order, i === 0)),
      steps.length === 0 && html`<span class="text-soft">مغلق</span>`,
    ]
  },
  nothingFound: 'لا توجد أوامر تشغيل تطابق بحثك عن',
})

function progressCell({ produced, remaining, percentage }: Listed): Html {
  return html`<span class="nowrap"><span class="text-success">${numberText(produced)} تم</span> /
      <span class="text-warning">${numberText(remaining)} متبقي</span></span>
    <progress class="order-progress" max="100" value="${percentage}" aria-label="نسبة إنجاز التشغيل"></progress>`
}

function actionFor(step: Step, { id, status, hasMaterials }: Listed, isNext: boolean): RowAction {
  const action = { args: [id], tone: isNext ? 'primary' : undefined } satisfies Partial<RowAction>
  switch (step) {
    case 'release':
      return {
        ...action,
        text: 'إطلاق',
        tooltip: 'إطلاق أمر الإنتاج للتشغيل (المرحلة 1)',
        call: 'handleReleaseProductionOrder',
      }
    case 'issue':
      return {
        ...action,
        text: hasMaterials ? 'صرف إضافي' : 'صرف الخامات',
        tooltip: hasMaterials
          ? 'صرف خامات إضافية'
          : status === 'RELEASED'
            ? 'صرف خامات من المستودع (المرحلة 2)'
            : 'صرف خامات لأمر الإنتاج (المرحلة 2)',
        call: 'openIssueMaterialsModal',
      }
    case 'receive':
      return {
        ...action,
        text: 'استلام',
        tooltip: 'استلام منتج تام الصنع (المرحلة 3)',
        call: 'openReceiveFinishedGoodsModal',
      }
    case 'cancel':
      return {
        ...action,
        text: 'إلغاء',
        tooltip: status === 'RELEASED' ? 'إلغاء الأمر' : 'إلغاء أمر الإنتاج',
        icon: 'close',
        tone: 'danger',
        call: 'handleCancelProductionOrder',
      }
  }
}
