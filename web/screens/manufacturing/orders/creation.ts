/** The form for a new production order. It is saved as a draft, which affects neither stock nor ledger. */
import { numberOrZero } from '../../../../core/numbers.ts'
import type { ProductionOrderDetails } from '../../../../src/manufacturing/orders/orders.ts'
import type { WarehouseAnswer } from '../../../../src/stock/warehouses/warehouses.ts'
import { getLocalToday } from '../../../engines/index.ts'
import {
  callApi,
  closeModal,
  createPicker,
  forwardScans,
  hasModalUnsavedChanges,
  html,
  inputField,
  notice,
  openForm,
  type Picker,
  pickerField,
  readFields,
  recordChoices,
  refusedField,
  selectField,
  selectOptions,
  setCustomModalCloseHandler,
  showToast,
  textareaField,
} from '../../../kit/index.ts'
import { addMembers } from '../../../shell/modules.ts'
import { withRight } from '../../../shell/session.ts'
import { assertFiscalYearModifiable } from '../../fiscal/model.ts'
import { usualWarehouse, withoutInactive } from '../../stock/activeRecords.ts'
import { batchSize, type ListedBom, versionOf } from '../bills/wording.ts'
import { manufacturingChanged } from '../changes.ts'
import { showAvailability } from './availability.ts'
import { askAboutDraft } from './draftQuestion.ts'

interface Fields {
  bom_id: string
  target_quantity: string
  source_warehouse_id: string
  destination_warehouse_id: string
  start_date: string
  end_date: string
  notes: string
}

const DEFAULT_QUANTITY = '10'
const NO_BILL = 'لم يتم العثور على أي منتج أو شجرة مواد (BOM) مطابقة للبحث'

/** Production orders can only use active, approved bills, and none that make a raw material. */
const isProducible = ({ is_active, status, finished_product_type }: ListedBom): boolean =>
  Boolean(is_active) && (!status || status === 'APPROVED') && finished_product_type !== 'RAW_MATERIAL'

async function openCreateProductionOrderModal(): Promise<void> {
  if (!assertFiscalYearModifiable()) return
  const [bills, warehouses] = await Promise.all([
    callApi<ListedBom[]>('GET', 'tenant/boms'),
    callApi<WarehouseAnswer[]>('GET', 'tenant/warehouses'),
  ])
  if (!bills.ok) return showToast(bills.message, 'error')
  if (!warehouses.ok) return showToast(warehouses.message, 'error')

  let form: HTMLFormElement | undefined
  const preview = () => form && showAvailability(form)
  const picker = bomPicker(bills.data.filter(isProducible), preview)
  const saved = await openForm<Fields, ProductionOrderDetails>({
    title: 'إصدار أمر تشغيل وإنتاج جديد (Production Order)',
    icon: 'manufacturing',
    size: 'modal-lg',
    pickers: [picker],
    body: orderFields(withoutInactive(warehouses.data)),
    submit: { label: 'حفظ أمر الإنتاج (مسودة)', busy: 'جاري الحفظ كمسودة...' },
    onOpen: (opened) => {
      form = opened
      forwardScans(opened, () => picker)
      for (const name of ['target_quantity', 'source_warehouse_id', 'start_date'])
        (opened.elements.namedItem(name) as HTMLElement).addEventListener('input', preview)
      setCustomModalCloseHandler(() => confirmLeaving(opened))
    },
    onSubmit: (fields) => {
      const target_quantity = numberOrZero(fields.target_quantity)
      if (!fields.bom_id) return refusedField('bom_id', 'يرجى اختيار شجرة المواد (BOM) للمنتج التام.')
      if (target_quantity <= 0)
        return refusedField('target_quantity', 'الكمية المخطط إنتاجها يجب أن تكون أكبر من الصفر.')
      if (fields.end_date && fields.end_date < fields.start_date)
        return refusedField('end_date', 'تاريخ الإتمام المستهدف لا يمكن أن يسبق تاريخ بدء التشغيل.')
      return callApi<ProductionOrderDetails>('POST', 'tenant/production-orders', {
        ...fields,
        target_quantity,
      })
    },
  })
  if (!saved) return
  showToast(saved.message || 'تم حفظ أمر الإنتاج (مسودة) بنجاح.', 'success')
  await manufacturingChanged('orders')
}

function bomPicker(bills: readonly ListedBom[], onChoose: () => unknown): Picker<ListedBom> {
  return createPicker<ListedBom>({
    id: 'bom_id',
    placeholder: 'ابحث باسم المنتج التام، كود الوصفة (BOM)، كود الصنف (SKU)، أو الباركود...',
    noMatchText: NO_BILL,
    rows: bills,
    show: (bom) => {
      const {
        id,
        code,
        name,
        finished_product_name,
        finished_product_sku: sku,
        finished_product_barcode,
      } = bom
      const product = finished_product_name || name
      const batch = `دفعة: ${batchSize(bom)}`
      return {
        id,
        name: product,
        code: sku || code || 'بدون SKU',
        numbers: [code, finished_product_barcode],
        note: [
          finished_product_barcode && `[${finished_product_barcode}]`,
          `${name} (${code}) — ${versionOf(bom)}`,
          batch,
        ]
          .filter(Boolean)
          .join(' | '),
        chosenText: `${product} [${sku || code}] — ${code} (${batch})`,
      }
    },
    findCode: findNewBill,
    onChoose,
  })
}

/** Finds the bill of a scanned product that was created after the form was opened. */
async function findNewBill(code: string): Promise<ListedBom | undefined> {
  const answer = await callApi<ListedBom[]>('GET', 'tenant/boms')
  const codesOf = (bom: ListedBom) => [bom.code, bom.finished_product_sku, bom.finished_product_barcode]
  const found = answer.ok
    ? answer.data.find((bom) => isProducible(bom) && codesOf(bom).includes(code))
    : undefined
  if (!found) showToast(answer.ok ? NO_BILL : answer.message, 'warning')
  return found
}

function orderFields(warehouses: readonly WarehouseAnswer[]) {
  const options = selectOptions(recordChoices(warehouses), { stored: usualWarehouse(warehouses)?.id })
  const warehouseField = (id: keyof Fields, label: string) =>
    selectField({ id, label, required: true, options })
  return html`${notice(
    'info',
    'info',
    html`حفظ الأمر ينشئه كـ <b>مسودة (Draft)</b> بدون أي خصم من أرصدة المخازن وبدون أي قيود محاسبية. سيتم التحقق من الفترات المالية وتوفر الخامات بالمستودع المحدد عند إطلاق الأمر لاحقاً.`,
  )}
    <div class="form-grid">
      ${pickerField({ id: 'bom_id', label: 'شجرة المواد والوصفة المعتمدة (BOM)', required: true, wide: true })}
      ${inputField({ id: 'target_quantity', label: 'الكمية المخطط إنتاجها', type: 'amount', required: true, value: DEFAULT_QUANTITY, wide: true })}
      ${warehouseField('source_warehouse_id', 'مستودع صرف الخامات (Source Warehouse)')}
      ${warehouseField('destination_warehouse_id', 'مستودع استلام المنتج التام (Destination)')}
      ${inputField({ id: 'start_date', label: 'تاريخ بدء التشغيل المخطط', type: 'date', value: getLocalToday() })}
      ${inputField({ id: 'end_date', label: 'تاريخ الإتمام المستهدف', type: 'date' })}
      ${textareaField({ id: 'notes', label: 'ملاحظات التشغيل وتوجيهات خط الإنتاج', wide: true, more: html`placeholder="أي تعليمات تشغيلية خاصة بأمر الإنتاج..."` })}
    </div>
    <section id="order-availability" hidden></section>`
}

/** Closes the dialog if nothing was entered; otherwise asks the user what to do. */
function confirmLeaving(form: HTMLFormElement): boolean {
  if (!hasModalUnsavedChanges() && !hasInput(form)) return closeModal(true)
  const answers = {
    // Click the form's own button, so that two presses cannot create two orders.
    save: () => form.querySelector<HTMLButtonElement>('.modal-footer [type=submit]')?.click(),
    discard: () => closeModal(true),
  }
  // Wait for the current key press to end, because it would close the question as well.
  setTimeout(askAboutDraft, 0, answers)
  return false
}

/** Also recognises input that was entered before the dialog stored its initial state. */
function hasInput(form: HTMLFormElement): boolean {
  const { bom_id, notes, end_date, target_quantity } = readFields<Fields & Record<string, string>>(form)
  return Boolean(bom_id || notes.trim() || end_date) || !['', DEFAULT_QUANTITY].includes(target_quantity)
}

export const members = addMembers(withRight('manufacturing.order.create', { openCreateProductionOrderModal }))
