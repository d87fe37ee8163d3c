/** The dialog that shows a stock move and the document that caused it. */
import type { getStockMove } from '../../../../src/stock/moves/detail.ts'
import { costText, formatMovedAt, moneyText } from '../../../engines/index.ts'
import { badge, callButton, figureCard, findDocumentDialog, numberText } from '../../../frame/index.ts'
import {
  callApi,
  callOnClick,
  cancelButton,
  closeModal,
  fact,
  type Html,
  hasMember,
  html,
  icon,
  loadingCard,
  modalHeader,
  notice,
  openModal,
  showToast,
} from '../../../kit/index.ts'
import { addMembers } from '../../../shell/modules.ts'
import { withRight } from '../../../shell/session.ts'

type Move = NonNullable<ReturnType<typeof getStockMove>>

/** The labels of the button that opens the source document of a move. */
const OPENING_TEXTS: Readonly<Record<string, string>> = {
  WAREHOUSE_DOCUMENT: 'عرض السند المخزني الأصلي',
  SALES_INVOICE: 'عرض فاتورة المبيعات',
  PURCHASE_INVOICE: 'عرض فاتورة المشتريات',
  PRODUCTION_ORDER: 'عرض أمر التصنيع والتشغيل',
}

/** Does nothing more if the user closes or replaces the dialog while the move is loading. */
async function openStockMovementDetailsModal(id: string): Promise<void> {
  if (!id) return
  void openModal(
    html`<div class="modal-body" id="stock-move-loading">${loadingCard('جاري تحميل تفاصيل حركة المخزون...')}</div>`,
    'modal-lg',
  )
  const loading = document.getElementById('stock-move-loading')
  const answer = await callApi<Move>('GET', `tenant/stock-moves/${encodeURIComponent(id)}`)
  if (!loading?.isConnected) return
  if (answer.ok && answer.data) return show(answer.data)
  closeModal(true)
  showToast((!answer.ok && answer.message) || 'تعذر تحميل تفاصيل حركة المخزون.', 'error')
}

function show(move: Move): void {
  const isIn = move.direction === 'IN'
  void openModal(
    html`${modalHeader({ title: `تفاصيل حركة المخزون: ${move.move_number}`, icon: 'inventory' })}
      <div class="modal-body">
        <div class="invoice-marks">${badge(isIn ? 'وارد (+)' : 'صادر (-)', isIn ? 'success' : 'danger')}
          ${badge(move.type_label, 'info')} ${badge(move.status_label, 'quiet')}</div>
        ${source(move)}
        ${product(move)}
        ${figures(move, isIn)}
        <section class="card"><h3 class="card-title">الملاحظات والبيان المسجل للحركة:</h3>
          <p>${move.notes || 'لا توجد ملاحظات إضافية مسجلة على هذه الحركة المخزنية.'}</p></section>
      </div>
      <footer class="modal-footer">${cancelButton('إغلاق النافذة')}
        ${
          hasMember('openProductLedgerModal') &&
          html`<button type="button" class="btn btn-primary" ${callOnClick('openProductLedgerModal', move.product_id)}
            >${icon('history')}عرض كشف حركة الصنف الكامل</button>`
        }</footer>`,
    'modal-lg',
  )
}

function source({ source_document: document, reference_type }: Move): Html {
  if (!document)
    return notice(
      'info',
      'info',
      html`<b>لا يوجد مستند مصدر مرتبط مسجل لهذه الحركة:</b> هذه الحركة قيدت مباشرة أو تاريخياً (${reference_type || 'حركة مباشرة'}). جميع تفاصيل حركة المخزون وتأثيرها على الرصيد مسجلة بالكامل أدناه.`,
    )
  const text = OPENING_TEXTS[document.type]
  const call = findDocumentDialog(document.type)
  const { party_name, total_amount, planned_quantity, produced_quantity, bom_name, reason } = document
  return html`<section class="card">
    <h3 class="card-title">المستند المصدري المرتبط (${document.type_label || 'مستند مرجعي'})
      ${badge(document.document_number ?? '', 'info')} ${badge(document.status_label || document.status || 'معتمد', 'quiet')}</h3>
    <dl class="facts">
      ${fact('تاريخ المستند:', document.document_date || '—')}
      ${Boolean(party_name) && fact('الطرف / العميل / المورد:', party_name)}
      ${total_amount !== undefined && fact('إجمالي المستند:', moneyText(total_amount))}
      ${planned_quantity !== undefined && fact('الكمية المخططة:', numberText(planned_quantity))}
      ${produced_quantity !== undefined && fact('الكمية المستلمة/المنتجة:', numberText(produced_quantity))}
      ${Boolean(bom_name) && fact('شجرة المنتج (BOM):', bom_name)}
      ${Boolean(reason) && fact('السبب / البيان:', reason)}
    </dl>
    ${text && call && callButton({ text, call, icon: 'view', args: [document.id] })}
  </section>`
}

const unitOf = ({ product_unit_label, product_unit }: Move, none: string): string =>
  product_unit_label || product_unit || none

const product = (move: Move): Html => html`<section class="card">
  <h3 class="card-title">بيانات الصنف والمستودع</h3>
  <dl class="facts">
    ${fact('اسم الصنف / المنتج:', move.product_name)}
    ${fact('كود الصنف (SKU):', move.product_sku || '—')}
    ${fact('الباركود:', move.product_barcode || '—')}
    ${fact('وحدة القياس:', unitOf(move, 'قطعة'))}
    ${fact('المستودع (المصدر):', move.warehouse_name || '—')}
    ${move.type === 'TRANSFER' && fact('مستودع الوجهة:', move.destination_warehouse_name)}
    ${fact('التاريخ والوقت:', formatMovedAt(move))}
    ${fact('حرر بواسطة:', move.creator_name || 'النظام')}
  </dl></section>`

function figures(move: Move, isIn: boolean): Html {
  const unit = unitOf(move, 'وحدة')
  return html`<div class="figures figures-row invoice-figures">
    ${figureCard('الرصيد قبل الحركة بالمستودع', numberText(move.balance_before), unit)}
    ${figureCard(
      `كمية الحركة (${isIn ? 'واردة +' : 'صادرة -'})`,
      `${isIn ? '+' : '-'}${numberText(move.quantity)}`,
      unit,
      isIn ? 'text-success' : 'text-danger',
    )}
    ${figureCard('الرصيد بعد الحركة بالمستودع', numberText(move.balance_after), unit)}
    ${figureCard('تكلفة الوحدة (WAC)', costText(move.unit_cost), `لكل ${unit}`)}
    ${figureCard('إجمالي القيمة المخزنية', moneyText(move.total_value), 'قيمة الحركة الإجمالية')}
  </div>`
}

export const members = addMembers(
  withRight(['inventory.transfer.view', 'inventory.movement.view'], { openStockMovementDetailsModal }),
)
