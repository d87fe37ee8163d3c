/** The report on the stock of one warehouse. */
import { numberOrZero } from '../../../../core/numbers.ts'
import { normalizeArabic } from '../../../../core/text.ts'
import type { getWarehouseStock } from '../../../../src/stock/warehouses/stock.ts'
import {
  type ColumnDescriptor,
  costText,
  exportTable,
  formatShortDate,
  getLocalToday,
  moneyText,
  printTable,
} from '../../../engines/index.ts'
import {
  badge,
  EXPORT_TOOL,
  figureCard,
  numberText,
  PRINT_TOOL,
  roundDec,
  toolButton,
  type Words,
  wordBadge,
} from '../../../frame/index.ts'
import {
  act,
  callApi,
  cancelButton,
  type Html,
  hasMember,
  html,
  icon,
  latest,
  leaveOnClick,
  modalHeader,
  openModal,
  render,
  renderTable,
  selectOptions,
  showToast,
  statusCard,
} from '../../../kit/index.ts'
import { shownYearSuffix } from '../../../shell/fiscalYear.ts'
import { addMembers } from '../../../shell/modules.ts'
import { withRight } from '../../../shell/session.ts'
import { formatProductUnit } from '../units.ts'

type Report = ReturnType<typeof getWarehouseStock>
type Item = Report['items'][number]

const STATES: Words = {
  IN_STOCK: { text: 'متوفر', tone: 'success' },
  LOW_STOCK: { text: 'رصيد منخفض', tone: 'warning' },
  OUT_OF_STOCK: { text: 'نفد من المخزون', tone: 'danger' },
}
const LOOKS: Record<string, string> = {
  IN_STOCK: 'text-success',
  LOW_STOCK: 'text-warning',
  OUT_OF_STOCK: 'text-danger',
}

/** The open report, and its rows that match the search. Export and printing use both. */
let report: Report | undefined
let matchingItems: readonly Item[] = []

/** Negative stock has a negative value, computed from the cost because the server's total is 0. */
const valueIn = ({ total_value, quantity, cost_price }: Item): number =>
  roundDec(numberOrZero(total_value) || numberOrZero(quantity) * numberOrZero(cost_price))

const subtitleOf = ({ warehouse: { code, branch_name } }: Report): string =>
  `كود المستودع: ${code || '-'} | الفرع: ${branch_name || 'المركز الرئيسي'}${shownYearSuffix()}`

async function openWarehouseStockModal(id: string): Promise<void> {
  const isLatest = latest(openWarehouseStockModal)
  const answer = await callApi<Report>('GET', `tenant/warehouses/${id}/stock`)
  if (!isLatest()) return
  if (!answer.ok) return showToast(answer.message || 'فشل جلب بيانات رصيد المستودع.', 'error')
  report = answer.data
  matchingItems = report.items
  if (report.items.length === 0) showEmpty(report)
  else showFull(report)
}

const title = ({ warehouse }: Report): string => `تقرير رصيد أصناف المستودع: ${warehouse.name}`

function showEmpty(shown: Report): void {
  void openModal(
    html`${modalHeader({ title: title(shown), icon: 'inventory', note: subtitleOf(shown) })}
      <div class="modal-body">${statusCard({
        state: 'empty',
        title: 'لا توجد أصناف مرتبطة بهذا المستودع حالياً',
        text: 'هذا المستودع فارغ ولا توجد به أي أصناف مخزنة أو مخصصة له. يمكنك تعيين أصناف من دليل المنتجات، أو تحويل بضائع إليه من مستودع آخر، أو تسجيل فواتير شراء مستهدفة له.',
        actions: html`${
          hasMember('openStockTransferModal') &&
          html`<button type="button" class="btn btn-primary" ${leaveOnClick('openStockTransferModal', '', shown.warehouse.id)}
            >${icon('transfer')}تحويل بضائع إلى هذا المستودع</button>`
        }
          ${hasMember('openAddProductModal') && html`<button type="button" class="btn" ${leaveOnClick('openAddProductModal')}>${icon('plus')}إضافة منتج جديد</button>`}`,
      })}</div>
      <footer class="modal-footer">${cancelButton('إغلاق')}</footer>`,
    'modal-md',
  )
}

function showFull(shown: Report): void {
  const { summary, warehouse, items } = shown
  const choices = Object.entries(STATES).map(([id, { text }]) => ({ id, name: `${text} فقط` }))
  void openModal(
    html`${modalHeader({ title: title(shown), icon: 'inventory', note: `${subtitleOf(shown)} | الموقع: ${warehouse.location || '-'}` })}
      <div class="modal-body">
        <div class="figures figures-row invoice-figures">
          ${figureCard('إجمالي الأصناف', `${summary.itemsCount} صنف`)}
          ${figureCard('إجمالي رصيد الوحدات', numberText(summary.totalQuantity))}
          ${figureCard('إجمالي قيمة المخزون', moneyText(summary.totalValue))}
          ${figureCard('أصناف متوفرة', summary.inStockCount, '', 'text-success')}
          ${figureCard('رصيد منخفض', summary.lowStockCount, '', 'text-warning')}
          ${figureCard('نفد من المخزون', summary.outOfStockCount, '', 'text-danger')}
        </div>
        <div class="toolbar">
          <input type="search" class="input" id="wh-stock-search" autocomplete="off" aria-label="بحث في الأصناف"
            placeholder="ابحث باسم المنتج أو SKU أو الباركود..." ${act('input', filterWarehouseStockModal)}>
          <select class="input" id="wh-stock-status" aria-label="حالة المخزون" ${act('change', filterWarehouseStockModal)}
            >${selectOptions(choices, { stored: '', none: 'كل الحالات المخزنية' })}</select>
          <span class="text-soft" id="wh-stock-count" role="status">إجمالي الأصناف: ${items.length}</span>
          <span class="toolbar-gap"></span>
          ${toolButton({ ...EXPORT_TOOL, tooltip: 'تصدير إلى ملف إكسل رسمي (.xlsx)' }, act('click', exportWarehouseStockToExcel))}
          ${toolButton({ ...PRINT_TOOL, tooltip: 'طباعة تقرير رصيد المستودع' }, act('click', printWarehouseStockReport))}
        </div>
        <div class="table-wrap" id="wh-stock-rows"></div>
      </div>
      <footer class="modal-footer">${cancelButton('إغلاق')}
        ${
          hasMember('openStockTransferModal') &&
          html`<button type="button" class="btn btn-primary" ${leaveOnClick('openStockTransferModal', warehouse.id)}
          >${icon('transfer')}تحويل بضائع من/إلى هذا المستودع</button>`
        }</footer>`,
    'modal-xl',
  )
  drawRows()
}

function stockRow(item: Item): Html {
  const { quantity, last_movement_date: moved, last_movement_ref: reference } = item
  return html`<tr>
    <td class="code">${item.product_sku || '-'}</td><td class="code">${item.barcode || '-'}</td>
    <td><span class="strong">${item.product_name}</span>${moved && html`<small class="cell-note" title="آخر حركة: ${reference}">آخر حركة: ${formatShortDate(moved)}</small>`}</td>
    <td>${item.product_category ? badge(item.product_category, 'quiet') : '-'}</td><td>${formatProductUnit(item.product_unit)}</td>
    <td class="num strong ${LOOKS[item.stock_status]}">${numberText(quantity)}</td><td class="num">${numberText(item.min_quantity)}</td>
    <td class="num">${costText(item.cost_price)}</td><td class="num">${moneyText(valueIn(item))}</td>
    <td>${wordBadge(STATES, item.stock_status)}</td></tr>`
}

function drawRows(): void {
  const place = document.getElementById('wh-stock-rows')
  if (!place) return
  const nothing = html`<p class="status-text">لا توجد أصناف تطابق معايير البحث أو التصفية المحددة.</p>`
  if (matchingItems.length === 0) render(place, nothing)
  else
    renderTable(place, {
      rows: matchingItems,
      drawRow: stockRow,
      drawTable: (
        first,
      ) => html`<table class="table"><thead><tr><th>كود الصنف (SKU)</th><th>الباركود</th><th>اسم المنتج</th><th>التصنيف</th
      ><th>وحدة القياس</th><th class="num">الرصيد المتاح</th><th class="num">حد الطلب الأدنى</th><th class="num">سعر التكلفة</th
      ><th class="num">إجمالي القيمة</th><th>حالة المخزون</th></tr></thead><tbody>${first.map(stockRow)}</tbody></table>`,
    })
}

function filterWarehouseStockModal(): void {
  if (!report) return
  const text = (document.getElementById('wh-stock-search') as HTMLInputElement).value
  const status = (document.getElementById('wh-stock-status') as HTMLSelectElement).value
  const wanted = normalizeArabic(text)
  matchingItems = report.items.filter(
    (item) =>
      (!status || item.stock_status === status) &&
      [item.product_name, item.product_sku, item.barcode, item.product_category].some((field) =>
        normalizeArabic(field).includes(wanted),
      ),
  )
  const count = document.getElementById('wh-stock-count') as HTMLElement
  const all = report.items.length
  count.textContent =
    text || status ? `نتائج البحث: ${matchingItems.length} من أصل ${all}` : `إجمالي الأصناف: ${all}`
  drawRows()
}

type Columns = ColumnDescriptor<Item>[]

const sharedColumns = (labels: readonly string[]): Columns =>
  (['product_sku', 'barcode', 'product_name', 'product_category'] as const)
    .map<ColumnDescriptor<Item>>((key, index) => ({
      key,
      label: labels[index] ?? '',
      getValue: (item) => item[key] || '-',
    }))
    .concat({
      key: 'product_unit',
      label: labels[4] ?? '',
      getValue: ({ product_unit }) => formatProductUnit(product_unit),
    })

const QUANTITY = { type: 'number', numFmt: '#,##0' } as const

async function exportWarehouseStockToExcel(): Promise<void> {
  if (!report) return
  const name = report.warehouse.name.trim().replace(/\s+/g, '_') || 'المستودع'
  await exportTable<Item>({
    filename: `تقرير_مخزون_${name}_${getLocalToday()}`,
    sheetName: 'رصيد المستودع',
    title: title(report),
    subtitle: `${subtitleOf(report)} | إجمالي الأصناف: ${matchingItems.length}`,
    columns: [
      ...sharedColumns(['كود الصنف (SKU)', 'الباركود', 'اسم المنتج', 'التصنيف', 'وحدة القياس']),
      { key: 'quantity', label: 'الرصيد المتاح', ...QUANTITY, total: true },
      { key: 'min_quantity', label: 'حد الطلب الأدنى', ...QUANTITY },
      { key: 'cost_price', label: 'سعر التكلفة', type: 'currency' },
      { key: 'total_value', label: 'إجمالي القيمة', type: 'currency', total: true, getRawValue: valueIn },
      { key: 'stock_status_label', label: 'حالة المخزون' },
      {
        key: 'last_movement_date',
        label: 'تاريخ آخر حركة',
        type: 'date',
        getValue: ({ last_movement_date }) => formatShortDate(last_movement_date),
      },
      {
        key: 'last_movement_ref',
        label: 'رقم آخر حركة',
        getValue: ({ last_movement_ref }) => last_movement_ref || '-',
      },
    ],
    data: matchingItems,
  })
}

function printWarehouseStockReport(): void {
  if (!report) return
  const { summary, warehouse } = report
  const sum = (of: (item: Item) => number) => matchingItems.reduce((total, item) => total + of(item), 0)
  printTable<Item>({
    title: title(report),
    subtitle: `${subtitleOf(report)} | الموقع: ${warehouse.location || '-'}`,
    orientation: 'landscape',
    columns: [
      ...sharedColumns(['كود الصنف', 'الباركود', 'اسم المنتج', 'التصنيف', 'الوحدة']),
      {
        key: 'quantity',
        label: 'الرصيد المتاح',
        type: 'number',
        total: true,
        getValue: ({ quantity }) => numberText(quantity),
        getRawValue: ({ quantity }) => quantity,
        formatTotal: (total) => numberText(total),
      },
      { key: 'min_quantity', label: 'حد الطلب', getValue: ({ min_quantity }) => numberText(min_quantity) },
      { key: 'cost_price', label: 'سعر التكلفة', getValue: ({ cost_price }) => costText(cost_price) },
      {
        key: 'total_value',
        label: 'إجمالي القيمة',
        type: 'currency',
        total: true,
        getValue: (item) => moneyText(valueIn(item)),
        getRawValue: valueIn,
        formatTotal: (total) => moneyText(total),
      },
      { key: 'stock_status_label', label: 'حالة المخزون' },
    ],
    data: matchingItems,
    summaryCards: [
      { label: 'إجمالي الأصناف', value: `${matchingItems.length} صنف` },
      { label: 'إجمالي الكمية', value: numberText(sum(({ quantity }) => quantity)) },
      { label: 'إجمالي القيمة', value: moneyText(sum(valueIn)) },
      { label: 'أصناف متوفرة', value: summary.inStockCount },
      { label: 'رصيد منخفض', value: summary.lowStockCount },
      { label: 'نفد من المخزون', value: summary.outOfStockCount },
    ],
  })
}

export const members = addMembers(withRight('inventory.warehouse.view', { openWarehouseStockModal }))
