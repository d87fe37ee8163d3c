/** Shows warehouse documents, and approves, posts and reverses them. */
import type { WarehouseDocument } from '../../../../src/stock/documents/documents.ts'
import { costText, formatMovementDateTime, moneyText } from '../../../engines/index.ts'
import { numberText, wordBadge } from '../../../frame/index.ts'
import {
  approvalField,
  callApi,
  callOnClick,
  cancelButton,
  closeModal,
  confirmDialog,
  fact,
  type Html,
  hasMember,
  html,
  icon,
  latest,
  type MemberFor,
  modalHeader,
  openModal,
  reasonDialog,
  showToast,
  submitWithToast,
} from '../../../kit/index.ts'
import { addMembers } from '../../../shell/modules.ts'
import { tabAfterAction } from '../../../shell/router.ts'
import { withRight } from '../../../shell/session.ts'
import { chosenDay, goodsCancellationDayField, loadProposedDay } from '../../fiscal/cancellationDay.ts'
import { type InventoryTab, stockChanged } from '../changes.ts'
import { correctionButton, loadOpeningGoods } from '../products/opening.ts'
import { purposeText, stateOf } from '../wording.ts'
import { documentLines } from './lines.ts'
import { KIND_WORDS, STATE_WORDS } from './wording.ts'

const PATH = 'tenant/warehouse-documents'

/** Shows an error and returns undefined if the document cannot be loaded. */
export async function loadDocument(id: string, failure: string): Promise<WarehouseDocument | undefined> {
  const answer = await callApi<WarehouseDocument>('GET', `${PATH}/${encodeURIComponent(id)}`)
  if (answer.ok && answer.data) return answer.data
  showToast((!answer.ok && answer.message) || failure, 'error')
  return undefined
}

async function openViewWarehouseDocModal(id: string): Promise<void> {
  const isLatest = latest(openViewWarehouseDocModal)
  const document = await loadDocument(id, 'تعذر تحميل بيانات السند المخزني.')
  if (!document) return
  const mayBeOpening = document.doc_type === 'RECEIPT' && document.status === 'POSTED'
  const opening = mayBeOpening ? await loadOpeningGoods('warehouse-documents', id) : []
  if (!isLatest()) return
  void openModal(
    html`${modalHeader({ title: `تفاصيل السند المخزني: ${document.document_number}`, icon: 'inventory' })}
      <div class="modal-body">
        <div class="invoice-marks">${wordBadge(KIND_WORDS, document.doc_type)} ${wordBadge(STATE_WORDS, stateOf(document))}</div>
        ${facts(document)}
        ${linesTable(document)}
      </div>
      <footer class="modal-footer">${cancelButton('إغلاق')}${correctionButton('warehouse-documents', id, opening)}${actionsOf(document)}</footer>`,
    'modal-xl',
  )
}

function facts(document: WarehouseDocument): Html {
  const { posted_by_name: poster, posted_at, reversal_document_number: reversal } = document
  return html`<dl class="facts">
      ${fact('تاريخ السند:', document.document_date)}
      ${fact('المستودع المصدر:', document.source_warehouse_name || '—')}
      ${fact('مستودع الاستلام (الوجهة):', document.destination_warehouse_name || '—')}
      ${document.purpose && fact('الغرض:', purposeText(document))}
      ${fact('حرر بواسطة:', document.created_by_name)}
      ${document.approved_by_name && fact('معتمد بواسطة:', document.approved_by_name)}
      ${poster && fact('مرحل بواسطة:', `${poster} (${formatMovementDateTime(posted_at)})`)}
      ${fact('البيان / سبب الحركة:', document.reason || document.notes || 'لا توجد ملاحظات إضافية')}
    </dl>
    ${reversal && html`<p class="text-danger">${icon('warning')} تم عكس هذا السند بالسند رقم: <bdi class="code">${reversal}</bdi></p>`}`
}

function linesTable(document: WarehouseDocument): Html {
  const { lines, quantity, base } = documentLines(document)
  return html`<h3 class="card-title">أصناف وبنود السند (${lines.length})</h3>
    <div class="table-wrap"><table class="table">
      <thead><tr><th>#</th><th>كود الصنف</th><th>اسم الصنف</th><th>الكمية والوحدة</th>${base && html`<th>الكمية الأساسية</th>`}
        <th class="num">تكلفة الوحدة</th><th class="num">إجمالي التكلفة</th><th>ملاحظات / تشغيلة</th></tr></thead>
      <tbody>${lines.map(
        ({ item, code, unit, base: own, remarks }, index) => html`<tr>
          <td>${index + 1}</td><td class="code">${code}</td><td class="strong">${item.product_name || '-'}</td>
          <td>${numberText(item.quantity)} (${unit})</td>
          ${base && html`<td>${own ? `${numberText(own.quantity)} ${own.unit}` : '-'}</td>`}
          <td class="num">${costText(item.unit_cost)}</td><td class="num">${moneyText(item.total_cost)}</td><td>${remarks}</td>
        </tr>`,
      )}${lines.length === 0 && html`<tr><td colspan="8">لا توجد أصناف مدرجة في هذا السند</td></tr>`}</tbody>
      <tfoot><tr class="total"><td colspan="3">الإجمالي:</td><td>${numberText(quantity)}</td>
        ${base && html`<td>${numberText(base.quantity)} ${base.unit}</td>`}<td></td>
        <td class="num">${moneyText(document.total_amount)}</td><td></td></tr></tfoot>
    </table></div>`
}

function actionsOf({ id, status, reversal_document_id }: WarehouseDocument): Html {
  const button = (text: string, call: MemberFor<[id: string]>, look = 'btn-primary') =>
    hasMember(call) &&
    html`<button type="button" class="btn ${look}" ${callOnClick(call, id)}>${text}</button>`
  return html`<button type="button" class="btn" ${callOnClick('printWarehouseDocument', id)}>${icon('print')}طباعة السند (PDF)</button>
    ${status === 'DRAFT' && button('اعتماد السند', 'handleApproveWarehouseDoc')}
    ${status === 'APPROVED' && button('ترحيل السند', 'handlePostWarehouseDoc')}
    ${['DRAFT', 'APPROVED'].includes(status) && button('إلغاء المسودة', 'handleDiscardWarehouseDoc', 'btn-danger')}
    ${status === 'POSTED' && !reversal_document_id && button('عكس وإلغاء', 'handleReverseWarehouseDoc', 'btn-danger')}`
}

interface Step {
  path: 'approve' | 'post'
  busy: string
  /**
   * Without it, the server's message is shown: only the server knows whether the document was posted to the ledger too.
   */
  done?: string
  failure: string
}

async function runStep(id: string, { path, busy, done, failure }: Step): Promise<void> {
  closeModal(true)
  const next = tabAfterAction<InventoryTab>('documents')
  const answer = await submitWithToast(id, busy, () => callApi('POST', `${PATH}/${id}/${path}`))
  if (!answer) return
  if (!answer.ok) return showToast(answer.message || failure, 'error')
  showToast(done ?? answer.message, 'success')
  await stockChanged(next())
}

const handleApproveWarehouseDoc = (id: string) =>
  runStep(id, {
    path: 'approve',
    busy: 'جارٍ اعتماد السند...',
    done: 'تمت الموافقة على السند بنجاح.',
    failure: 'فشلت الموافقة.',
  })

const handlePostWarehouseDoc = (id: string) =>
  runStep(id, {
    path: 'post',
    busy: 'جارٍ ترحيل السند...',
    failure: 'فشل ترحيل السند.',
  })

async function handleDiscardWarehouseDoc(id: string): Promise<void> {
  const discarded = await confirmDialog({
    title: 'إلغاء مسودة سند مخزني',
    icon: 'warning',
    text: 'لم يُرحَّل هذا السند، فلا يغيّر إلغاؤه رصيداً ولا قيداً. يبقى رقمه في السجل ملغياً.',
    submit: { label: 'إلغاء المسودة', busy: 'جارٍ الإلغاء...', danger: true },
    onSubmit: () => callApi('POST', `${PATH}/${id}/discard`),
    done: 'تم إلغاء مسودة السند المخزني.',
  })
  if (discarded) await stockChanged('documents')
}

interface ReversalFields {
  reason: string
  date?: string
  cancellation_date?: string
  managerPassword: string
}

async function handleReverseWarehouseDoc(id: string): Promise<void> {
  const proposed = await loadProposedDay(`warehouse-documents/${id}`)
  if (!proposed) return
  const reversed = await reasonDialog<ReversalFields, unknown>({
    title: 'عكس وإلغاء سند مخزني',
    icon: 'warning',
    size: 'modal-md',
    label: 'سبب العكس والإلغاء',
    text: 'تنبيه مخزني: سيتم إنشاء سند عكسي معاكس آلياً لإعادة ضبط الأرصدة المخزنية وحركات الأصناف وحفظ المسار الرقابي.',
    more: html`${goodsCancellationDayField(proposed, 'تاريخ عكس السند')}
      ${approvalField({
        label: 'كلمة مرور المدير لحماية الحركات (إذا تم تفعيل الحماية)',
        required: false,
        more: html`placeholder="أدخل كلمة مرور حماية العمليات إن طُلبت..."`,
      })}`,
    submit: { label: 'تأكيد عكس السند', busy: 'جارٍ العكس...', danger: true },
    onSubmit: ({ reason, managerPassword: password, ...days }) =>
      callApi('POST', `${PATH}/${id}/reverse`, {
        reason: reason.trim(),
        ...chosenDay(days, proposed.day),
        txPassword: password,
        managerApproval: { password },
      }),
    done: 'تم عكس السند المخزني بنجاح.',
  })
  if (reversed) await stockChanged('documents')
}

export const members = addMembers(
  withRight(['inventory.warehouse.view', 'inventory.receipt.view'], { openViewWarehouseDocModal }),
  withRight('inventory.receipt.approve', { handleApproveWarehouseDoc }),
  withRight('inventory.receipt.post', { handlePostWarehouseDoc }),
  withRight(['inventory.receipt.post', 'inventory.receipt.edit'], {
    handleDiscardWarehouseDoc,
    handleReverseWarehouseDoc,
  }),
)
