/** The report on products that are out of stock or below their minimum. */
import type { LowStockProduct } from '../../../../src/stock/products/lowStock.ts'
import { formatShortDate, getLocalToday, printTable } from '../../../engines/index.ts'
import { badge, numberText, textWithNote } from '../../../frame/index.ts'
import {
  act,
  callApi,
  callOnClick,
  cancelButton,
  failureCard,
  type Html,
  hasMember,
  html,
  icon,
  leaveOnClick,
  loadingCard,
  modalHeader,
  openModal,
  render,
  statusCard,
} from '../../../kit/index.ts'
import { addMembers } from '../../../shell/modules.ts'
import { formatProductUnit } from '../units.ts'

const TITLE = 'تقرير نواقص المخزون وتنبيهات إعادة الطلب'

/** The rows of the open report, for printing. */
let listed: readonly LowStockProduct[] = []

async function openLowStockReportModal(): Promise<void> {
  void openModal(
    html`${modalHeader({
      title: TITLE,
      icon: 'warning',
      note: 'الأصناف التي وصلت للحد الأدنى أو نفدت كلياً وتحتاج للتوريد',
    })}
      <div class="modal-body" id="low-stock">${loadingCard('جاري تحميل تقرير نواقص المخزون وحد إعادة الطلب...')}</div>
      <footer class="modal-footer">${cancelButton('إغلاق')}
        ${hasMember('openStockTransferModal') && html`<button type="button" class="btn" ${leaveOnClick('openStockTransferModal')}>${icon('transfer')}تحويل مخزني</button>`}
        ${hasMember('openStockReceiptModal') && html`<button type="button" class="btn btn-primary" ${leaveOnClick('openStockReceiptModal')}>${icon('plus')}سند إضافة مخزنية</button>`}
      </footer>`,
    'modal-xl',
  )
  const place = document.getElementById('low-stock')
  const answer = await callApi<LowStockProduct[]>('GET', 'tenant/inventory/low-stock')
  if (!place?.isConnected) return
  if (!answer.ok) return render(place, failureCard(answer, callOnClick('openLowStockReportModal')))
  listed = answer.data
  render(place, listed.length > 0 ? table(listed) : NOTHING_LOW)
}

const NOTHING_LOW = statusCard({
  state: 'empty',
  title: 'مستويات المخزون كافية وآمنة',
  text: 'لا توجد أصناف وصلت إلى حد إعادة الطلب الأدنى أو نفدت في الوقت الحالي.',
})

const codeOf = ({ sku, barcode }: LowStockProduct): string => sku || barcode || '-'

const table = (rows: readonly LowStockProduct[]): Html => html`<div class="toolbar">
    <span>إجمالي الأصناف المنبه عنها: <b>${rows.length}</b> صنف</span><span class="toolbar-gap"></span>
    <button type="button" class="btn" ${act('click', printLowStockReport)}>${icon('print')}طباعة التقرير PDF</button></div>
  <div class="table-wrap"><table class="table"><thead><tr><th>كود الصنف (SKU)</th><th>اسم الصنف</th><th>المستودع / التواجد</th
    ><th>الرصيد الحالي</th><th>الحد الأدنى</th><th>حالة المخزون</th></tr></thead>
  <tbody>${rows.map((row) => {
    const isOut = row.current_quantity <= 0
    return html`<tr><td class="code">${codeOf(row)}</td><td>${textWithNote(row.name, row.category)}</td><td>${row.warehouse_names}</td>
      <td class="strong ${isOut ? 'text-danger' : 'text-warning'}">${numberText(row.current_quantity)} ${formatProductUnit(row.unit)}
        ${row.left_quantity > 0 && html`<small class="cell-note" dir="rtl">منه ${numberText(row.left_quantity)} من السنة السابقة لم يُدخل بعد</small>`}</td>
      <td>${numberText(row.min_quantity)} ${formatProductUnit(row.unit)}</td><td>${badge(row.status_label, isOut ? 'danger' : 'warning')}</td></tr>`
  })}</tbody></table></div>`

function printLowStockReport(): void {
  if (listed.length === 0) return
  const out = listed.filter(({ current_quantity }) => current_quantity <= 0).length
  printTable<LowStockProduct>({
    title: TITLE,
    subtitle: `تاريخ التقرير: ${formatShortDate(getLocalToday())} | حالة المخزون الحرج والنواقص`,
    orientation: 'portrait',
    columns: [
      { key: 'sku', label: 'كود الصنف (SKU)', getValue: codeOf },
      { key: 'name', label: 'اسم الصنف', getValue: ({ name }) => name || '-' },
      { key: 'category', label: 'التصنيف', getValue: ({ category }) => category || '-' },
      { key: 'unit', label: 'الوحدة', getValue: ({ unit }) => formatProductUnit(unit) },
      { key: 'warehouse_names', label: 'المستودع / التواجد' },
      {
        key: 'current_quantity',
        label: 'الرصيد الحالي',
        type: 'number',
        total: true,
        getValue: ({ current_quantity }) => numberText(current_quantity),
        getRawValue: ({ current_quantity }) => current_quantity,
        formatTotal: (total) => numberText(total),
      },
      {
        key: 'min_quantity',
        label: 'حد الطلب الأدنى',
        getValue: ({ min_quantity }) => numberText(min_quantity),
      },
      { key: 'status_label', label: 'حالة المخزون' },
    ],
    data: listed,
    summaryCards: [
      { label: 'إجمالي الأصناف المنبه عنها', value: `${listed.length} صنف` },
      { label: 'أصناف نفدت بالكامل', value: `${out} صنف` },
      { label: 'أصناف بلغت حد إعادة الطلب', value: `${listed.length - out} صنف` },
    ],
  })
}

export const members = addMembers({ openLowStockReportModal, printLowStockReport })
