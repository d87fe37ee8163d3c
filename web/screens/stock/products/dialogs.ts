/** The dialogs that add, edit, delete and archive products. */
import { keepsStock } from '../../../../core/itemTypes.ts'
import { numberOrZero } from '../../../../core/numbers.ts'
import { isolateLeftToRight } from '../../../../core/text.ts'
import type { ProductAnswer } from '../../../../src/stock/products/products.ts'
import type { WarehouseAnswer } from '../../../../src/stock/warehouses/warehouses.ts'
import { getLocalToday } from '../../../engines/index.ts'
import { numberText, preventPostingByEnter, promptBomAdminPassword } from '../../../frame/index.ts'
import {
  act,
  approvalField,
  askToConfirm,
  callApi,
  callMember,
  changesTo,
  closeModal,
  type Html,
  html,
  icon,
  inputField,
  isEntered,
  notice,
  openForm,
  readFields,
  refused,
  refusedField,
  render,
  selectField,
  selectOptions,
  showToast,
  suspendDialog,
  valueBeforeScan,
} from '../../../kit/index.ts'
import { addMembers } from '../../../shell/modules.ts'
import { withRight } from '../../../shell/session.ts'
import { assertFiscalYearModifiable } from '../../fiscal/model.ts'
import { usualWarehouse, withoutInactive } from '../activeRecords.ts'
import { stockChanged } from '../changes.ts'
import { formatProductUnit } from '../units.ts'
import {
  balanceNote,
  type Checklist,
  defaultBadge,
  type Fields,
  productFields,
  readProductForm,
  tickedWarehouses,
  warehouseChecklist,
} from './form.ts'
import { correctionButton, loadOpeningGoods } from './opening.ts'

const PATH = 'tenant/products'

/** Returns undefined if loading fails, because an empty list means that the company has no warehouse. */
async function loadWarehouses(): Promise<WarehouseAnswer[] | undefined> {
  const answer = await callApi<WarehouseAnswer[]>('GET', 'tenant/warehouses')
  return answer.ok && Array.isArray(answer.data) ? answer.data : undefined
}

const NOT_LOADED = notice(
  'warning',
  'unplugged',
  html`تعذر تحميل المستودعات. يمكنك الحفظ، وستبقى المستودعات المخصصة كما هي.`,
)

/** Sends no warehouses if they could not be shown, so that saving keeps the stored ones. */
const sentWarehouses = (rows: unknown, itemClass: Checklist['itemClass'], fields: Fields) =>
  rows ? { warehouse_ids: tickedWarehouses(itemClass, fields) } : {}

async function openAddProductModal(): Promise<void> {
  if (!assertFiscalYearModifiable()) return
  const warehouses = await loadWarehouses()
  const openWarehouses = withoutInactive(warehouses ?? [])
  const saved = await openForm<Fields, ProductAnswer>({
    title: 'إضافة منتج / صنف جديد',
    icon: 'plus',
    size: 'modal-lg',
    body: html`${productFields('prod')}
      <div id="prod-places">${warehousesOfNew(warehouses)}</div>
      <div class="form-grid">
        ${inputField({
          id: 'prod-stock',
          label: 'رصيد المخزن الافتتاحي',
          type: 'amount',
          least: 0,
          value: '0',
        })}
        ${
          openWarehouses.length > 1 &&
          selectField({
            id: 'prod-opening-warehouse',
            label: 'مستودع الرصيد الافتتاحي',
            options: selectOptions(openWarehouses, { stored: usualWarehouse(openWarehouses)?.id }),
          })
        }
        ${inputField({ id: 'prod-opening-date', label: 'تاريخ الرصيد الافتتاحي', type: 'date', value: getLocalToday() })}
        ${inputField({ id: 'prod-min', label: 'حد الطلب الأدنى', type: 'amount', least: 0, step: 1, value: '5' })}
        ${approvalField({
          id: 'prod-txpassword',
          label: 'كلمة مرور المدير (لرصيد افتتاحي في فترة مغلقة)',
          required: false,
          more: html`placeholder="أدخل كلمة مرور حماية العمليات..."`,
        })}
      </div>`,
    submit: { label: 'حفظ المنتج', busy: 'جاري الحفظ...' },
    onOpen: (form) => {
      preventPostingByEnter(form)
      form.addEventListener('scan', moveScanToBarcode)
      const opening = form.querySelector<HTMLSelectElement>('#prod-opening-warehouse')
      form.querySelector('#prod-places')?.addEventListener('change', () => {
        if (!opening || isEntered(opening)) return
        const ticked = tickedWarehouses('prod-wh-item', readFields<Fields>(form))
        const usual = usualWarehouse(openWarehouses.filter(({ id }) => ticked.includes(id)))
        render(opening, selectOptions(openWarehouses, { stored: usual?.id }))
      })
    },
    onSubmit: (fields) => {
      const { 'prod-stock': stock_quantity, 'prod-opening-warehouse': opening_warehouse_id } = fields
      if (numberOrZero(stock_quantity) > 0 && opening_warehouse_id === '')
        return refusedField('prod-opening-warehouse', 'اختر المستودع الذي يدخله الرصيد الافتتاحي.')
      return callApi<ProductAnswer>('POST', PATH, {
        ...readProductForm('prod', fields),
        category: null,
        stock_quantity,
        opening_warehouse_id,
        opening_date: fields['prod-opening-date'] || getLocalToday(),
        txPassword: fields['prod-txpassword'],
        ...sentWarehouses(warehouses, 'prod-wh-item', fields),
      })
    },
    done: 'تمت إضافة المنتج بنجاح.',
  })
  if (saved) await stockChanged('products')
}

/** Users scan the maker's barcode into any field, such as the name, in which the form opens. */
function moveScanToBarcode(event: CustomEvent<string>): void {
  const field = event.target as HTMLInputElement
  if (field.matches('[data-scanned]')) return
  event.preventDefault()
  field.value = valueBeforeScan()
  const barcode = field.closest('form')?.querySelector<HTMLInputElement>('[id$="-barcode"]')
  if (barcode) barcode.value = event.detail
}

function warehousesOfNew(warehouses: readonly WarehouseAnswer[] | undefined): Html {
  if (!warehouses) return NOT_LOADED
  if (warehouses.length === 0)
    return notice(
      'warning',
      'warning',
      html`<b>لا توجد مستودعات مسجلة في الشركة حالياً</b><br>لتخصيص المنتج لمستودع وتتبع كمياته بدقة، يرجى إنشاء مستودع أولاً.`,
      html`<button type="button" class="btn" ${act('click', addFirstWarehouse)}>${icon('plus')}إنشاء مستودع جديد الآن</button>`,
    )
  return warehouseChecklist({
    itemClass: 'prod-wh-item',
    label: 'المستودعات',
    required: true,
    hint: '(حدد المستودعات المخصصة لاحتواء هذا المنتج)',
    search: 'بحث في المستودعات بالاسم أو الكود...',
    rows: withoutInactive(warehouses),
    ticked: ({ is_default }, index) => Boolean(is_default) || index === 0,
    note: defaultBadge,
  })
}

/** Adds a warehouse while the product form waits, and offers it there. */
async function addFirstWarehouse(): Promise<void> {
  if (!(await suspendDialog(async () => callMember('openAddWarehouseModal')))) return
  const place = document.getElementById('prod-places')
  if (!place) return
  render(place, warehousesOfNew(await loadWarehouses()))
  place.querySelector('input')?.focus()
}

const OPENING_COST_HINT =
  'تغييرها يُقيد ربحاً أو خسارة على الموجود. إن كانت خطأً في الرصيد الافتتاحي، فصححها من «تصحيح الرصيد الافتتاحي» أدناه.'

async function openEditProductModal(id: string): Promise<void> {
  const [found, warehouses, opening] = await Promise.all([
    callApi<ProductAnswer>('GET', `${PATH}/${id}`),
    loadWarehouses(),
    loadOpeningGoods('products', id),
  ])
  if (!found.ok || !found.data)
    return showToast((!found.ok && found.message) || 'تعذر تحميل بيانات المنتج.', 'error')
  const product = found.data
  const { name, stock_quantity, unit, min_quantity } = product
  const details = (fields: Fields) => ({
    ...readProductForm('edit-prod', fields),
    ...sentWarehouses(warehouses, 'edit-prod-wh-item', fields),
  })
  const saved = await openForm<Fields, ProductAnswer>({
    title: `تعديل بيانات المنتج: ${name}`,
    icon: 'edit',
    size: 'modal-lg',
    body: html`${productFields('edit-prod', product, opening.length > 0 ? OPENING_COST_HINT : undefined)}
      ${warehousesOfStored(product, warehouses)}
      <div class="form-grid">
        <div class="field"><span class="field-label">إجمالي الرصيد المتاح (للعرض فقط)</span>
          <b>${numberText(stock_quantity ?? 0)} ${formatProductUnit(unit)}</b>
          ${correctionButton('products', id, opening)}</div>
        ${inputField({ id: 'edit-prod-min', label: 'حد الطلب الأدنى', type: 'amount', least: 0, step: 1, value: min_quantity ?? 5 })}
        ${approvalField({
          id: 'edit-prod-txpassword',
          label: 'كلمة مرور المدير لحماية التعديل (إذا تم تفعيل الحماية)',
          required: false,
          wide: true,
          more: html`placeholder="أدخل كلمة مرور حماية العمليات للمتابعة..."`,
        })}
      </div>`,
    submit: { label: 'حفظ التعديلات', busy: 'جاري الحفظ...' },
    onOpen: (form) => form.addEventListener('scan', moveScanToBarcode),
    onSubmit: async (fields, drawn) => {
      const changes = changesTo(product, details(drawn), details(fields))
      if (!(await confirmNewType(product, changes.item_type))) return refused('')
      return callApi<ProductAnswer>('PUT', `${PATH}/${id}`, {
        ...changes,
        // Otherwise the server would compute the pack prices that are not sent from the prices of a piece.
        keepsPackPrices: true,
        allowUnitCorrection: true,
        txPassword: fields['edit-prod-txpassword'],
      })
    },
    done: 'تم تحديث بيانات المنتج بنجاح.',
  })
  if (saved) await stockChanged('products')
}

/** Sales of a service issue no goods, so goods that are still in stock would stay there with their value. */
async function confirmNewType({ stock_quantity, unit }: ProductAnswer, item_type?: string): Promise<boolean> {
  if (!item_type || keepsStock({ item_type }) || !stock_quantity) return true
  const held = isolateLeftToRight(numberText(stock_quantity))
  return askToConfirm(
    `رصيد هذا الصنف في المخازن ${held} ${formatProductUnit(unit)}. إذا أصبح خدمة، فلن تخصم مبيعاته من المخزون، ويبقى هذا الرصيد وقيمته في الدفاتر حتى تصرفه بسند. هل هو خدمة فعلاً؟`,
  )
}

function warehousesOfStored(
  { assigned_warehouses: assigned }: ProductAnswer,
  warehouses: readonly WarehouseAnswer[] | undefined,
): Html {
  if (!warehouses) return NOT_LOADED
  if (warehouses.length === 0) return html`<p class="text-soft">لا توجد مستودعات مسجلة في الشركة.</p>`
  const placeOf = (id: string) => assigned.find((place) => place.id === id)
  return warehouseChecklist({
    itemClass: 'edit-prod-wh-item',
    label: 'المستودعات المخصصة',
    hint: '(حدد المستودعات المسموح بتوفر المنتج فيها)',
    search: 'تصفية المستودعات...',
    rows: withoutInactive(warehouses, ...assigned.map(({ id }) => id)),
    ticked: ({ id }) => placeOf(id) !== undefined,
    note: ({ id }) => balanceNote(placeOf(id)?.quantity ?? 0),
  })
}

/**
 * Matches the messages by which the server refuses to delete a product with transactions. Such a product can be
 * archived.
 */
const HAS_HISTORY = /أرشفة|سجلات|حركات|فواتير|رصيد/

async function deleteProduct(id: string, name: string): Promise<void> {
  let form: HTMLFormElement | undefined
  const deleted = await openForm<{ 'del-prod-txpassword': string }, unknown>({
    title: `حذف المنتج (${name})`,
    icon: 'delete',
    body: html`${notice(
      'danger',
      'warning',
      html`<b>تحذير أمني:</b> لا يمكن حذف المنتج إذا كان لديه أي حركات مخزنية أو فواتير أو رصيد غير صفري، وذلك لحماية سلامة السجلات المالية والمخزنية.`,
    )}
      ${approvalField({
        id: 'del-prod-txpassword',
        label: 'كلمة مرور تعديل وحذف الحركات (إذا تم تفعيلها)',
        required: false,
        more: html`placeholder="أدخل كلمة مرور حماية العمليات..."`,
      })}
      <button type="button" class="btn" id="del-prod-archive" hidden ${act('click', toggleProductActive, id, false)}
        >${icon('archive')}أرشفة المنتج بدلاً من الحذف</button>`,
    submit: { label: 'تأكيد الحذف نهائياً', busy: 'جاري الحذف...', danger: true },
    onOpen: (opened) => {
      form = opened
    },
    onSubmit: async ({ 'del-prod-txpassword': txPassword }) => {
      const answer = await callApi('DELETE', `${PATH}/${id}`, { txPassword })
      const archive = form?.querySelector<HTMLElement>('#del-prod-archive')
      if (archive && !answer.ok && HAS_HISTORY.test(answer.message)) archive.hidden = false
      return answer
    },
  })
  if (!deleted) return
  showToast(deleted.message || 'تم حذف المنتج بنجاح.', 'success')
  await stockChanged('products')
}

/**
 * Called from the delete dialog, it uses the password typed there. Elsewhere it asks for one if the company requires
 * it.
 */
async function toggleProductActive(id: string, isActive: boolean): Promise<void> {
  const dialog = document.getElementById('del-prod-archive')?.closest('form')
  const consent = dialog
    ? { password: readFields<{ 'del-prod-txpassword'?: string }>(dialog)['del-prod-txpassword'] ?? null }
    : await promptBomAdminPassword('تنشيط المنتج', 'هذا الإجراء محمي بكلمة مرور المدير.')
  if (!consent) return
  const body = { isActive, ...(consent.password === null ? {} : { txPassword: consent.password }) }
  const answer = await callApi('PATCH', `${PATH}/${id}/active`, body)
  if (!answer.ok) return showToast(answer.message || 'فشل تحديث حالة المنتج.', 'error')
  if (dialog?.isConnected) closeModal(true)
  showToast(answer.message || (isActive ? 'تم تنشيط المنتج بنجاح.' : 'تم أرشفة المنتج بنجاح.'), 'success')
  await stockChanged('products')
}

export const members = addMembers(
  withRight('inventory.product.create', { openAddProductModal }),
  withRight('inventory.product.edit', { openEditProductModal, toggleProductActive }),
  withRight('inventory.product.delete', { deleteProduct }),
)
