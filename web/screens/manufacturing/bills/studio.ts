/** The form in which a bill of materials is created or edited, with an estimate of its cost. */
import { numberOrZero } from '../../../../core/numbers.ts'
import { normalizeUnit } from '../../../../core/units.ts'
import type { BomLine, BomView } from '../../../../src/manufacturing/bills/bills.ts'
import type { WrittenBom } from '../../../../src/manufacturing/bills/maintenance.ts'
import type { OutputUnit } from '../../../../src/manufacturing/records.ts'
import type { ProductAnswer } from '../../../../src/stock/products/products.ts'
import { getDecimalPlaces, moneyText } from '../../../engines/index.ts'
import { type Consent, preventPostingByEnter, promptBomAdminPassword } from '../../../frame/index.ts'
import {
  callApi,
  changesTo,
  createPicker,
  type Failure,
  forwardScans,
  type Html,
  html,
  inputField,
  latest,
  openForm,
  type Picker,
  pickerField,
  refused,
  refusedField,
  render,
  selectField,
  selectOptions,
  showToast,
  textareaField,
} from '../../../kit/index.ts'
import { noMatchText } from '../../../shell/listRights.ts'
import { addMembers } from '../../../shell/modules.ts'
import { withRight } from '../../../shell/session.ts'
import { isActive } from '../../stock/activeRecords.ts'
import { productOption } from '../../stock/productOption.ts'
import { findNewProduct } from '../../stock/scans.ts'
import { SHORT_ITEM_TYPES } from '../../stock/wording.ts'
import { manufacturingChanged } from '../changes.ts'
import { BomComponents, type SentComponent } from './components.ts'
import { showEstimate } from './preview.ts'
import { batchUnit } from './wording.ts'

interface Fields {
  'bom-code': string
  'bom-name': string
  'bom-version': string
  'bom-is-active': boolean
  'bom-prod': string
  'bom-yield-qty': string
  'bom-yield-unit': string
  'bom-labor-cost': string
  'bom-overhead-cost': string
  'bom-notes': string
  'bom-pack-notes': string
  'bom-sim-qty': string
}

const UNITS: readonly { id: OutputUnit; name: string }[] = [
  { id: 'kg', name: 'Kilogram (kg) — كيلوجرام' },
  { id: 'piece', name: 'Piece (piece) — قطعة' },
]

const openAddBomModal = () => openBomStudioModal()

/** Asks for a manager's password before opening the form, so that no one edits a bill in vain. */
async function openEditBomModal(bomId: string): Promise<void> {
  const consent = await promptBomAdminPassword(
    'حماية تعديل وصفة الإنتاج (BOM)',
    'تعديل شجرة المنتج والوصفة محمي بكلمة مرور المدير. يرجى تأكيد كلمة المرور للمتابعة.',
    'تأكيد وفتح نموذج التعديل',
  )
  if (consent) await openBomStudioModal(bomId, consent)
}

async function openBomStudioModal(bomId?: string, consent?: Consent): Promise<void> {
  const isLatest = latest(openBomStudioModal)
  const [goods, found] = await Promise.all([
    callApi<ProductAnswer[]>('GET', 'tenant/products'),
    bomId ? callApi<BomView>('GET', `tenant/boms/${encodeURIComponent(bomId)}`) : undefined,
  ])
  if (!isLatest()) return
  if (found && !found.ok) return showToast(found.message || 'تعذر تحميل بيانات شجرة المنتج.', 'error')
  if (!goods.ok) return showToast(`خطأ في تحميل البيانات: ${goods.message}`, 'error')
  const bom = found?.data
  const products = selectableProducts(bom, goods.data)
  const components = new BomComponents(products, bom?.items)
  let form: HTMLFormElement | undefined
  let drawnItems: SentComponent[] = []
  let finished = products.find(({ id }) => id === bom?.finished_product_id) ?? null
  const product = finishedProductPicker(products, bom, (chosen) => {
    finished = chosen
    const field = form?.elements.namedItem('bom-yield-unit') as HTMLSelectElement | undefined
    if (field) render(field, unitOptions(chosen, unitOf(chosen) ?? field.value))
    components.setFinishedProduct(chosen?.id ?? '')
    components.onChange()
  })
  components.setFinishedProduct(bom?.finished_product_id ?? '')

  const saved = await openForm<Fields, WrittenBom>({
    title: bom
      ? `استوديو قوائم المواد (BOM) — تعديل: ${bom.name}`
      : 'استوديو قوائم المواد ووصفات الإنتاج (BOM Studio)',
    note: 'حدد المكونات القياسية ونسب الهالك وتكلفة الدفعة لحساب تكاليف التصنيع بدقة',
    icon: bom ? 'edit' : 'manufacturing',
    size: 'modal-xl',
    pickers: [product, components],
    body: studioBody(finished, bom),
    submit: {
      label: bom ? 'حفظ تعديلات شجرة المنتج' : 'حفظ شجرة المنتج (BOM)',
      busy: 'جاري الحفظ والتحقق...',
    },
    onOpen: (opened) => {
      form = opened
      preventPostingByEnter(opened)
      drawnItems = components.read()
      components.onChange = () => showEstimate(opened, components.updateCosts(), finished?.unit)
      opened.addEventListener('input', components.onChange)
      components.onChange()
      forwardScans(opened, () => components.lastPicker)
    },
    onSubmit: (fields, drawn) => {
      const bill = readBill(fields, components.read())
      const refusal = refusalOf(bill)
      if (refusal) return refusal
      const password = consent?.password
      const approval = password ? { adminApproval: { password, action: 'UPDATE_BOM' }, password } : {}
      return bom
        ? callApi<WrittenBom>('PUT', `tenant/boms/${encodeURIComponent(bom.id)}`, {
            ...changesTo({ ...bom, items: bom.items.map(editableFields) }, readBill(drawn, drawnItems), bill),
            ...approval,
          })
        : callApi<WrittenBom>('POST', 'tenant/boms', bill)
    },
  })
  if (!saved) return
  showSaved(saved.data, bom !== undefined)
  await manufacturingChanged('boms')
}

/** Active products, and archived ones that the bill already uses. */
function selectableProducts(bom: BomView | undefined, products: readonly ProductAnswer[]): ProductAnswer[] {
  const named = new Set(bom?.items.map(({ raw_material_id }) => raw_material_id)).add(
    bom?.finished_product_id ?? '',
  )
  return products.filter(({ id, is_active }) => is_active || named.has(id))
}

/** Manufactured products come first. */
function finishedProductPicker(
  products: ProductAnswer[],
  bom: BomView | undefined,
  onChoose: (product: ProductAnswer | null) => void,
): Picker<ProductAnswer> {
  const isMade = ({ item_type }: ProductAnswer) =>
    item_type === 'FINISHED_GOODS' || item_type === 'SEMI_FINISHED'
  return createPicker<ProductAnswer>({
    id: 'bom-prod',
    placeholder: 'ابحث بالاسم، SKU، أو الباركود...',
    noMatchText: noMatchText('products', 'لم يتم العثور على أي منتج مطابق للبحث'),
    rows: [...products.filter(isMade), ...products.filter((product) => !isMade(product))],
    show: (product) => {
      const { name, sku, item_type } = product
      return {
        ...productOption(product, '', typeName(item_type)),
        code: sku || 'بدون SKU',
        chosenText: `${name} [${typeName(item_type)}] (${sku || 'بدون كود'})`,
      }
    },
    findCode: (code) => findNewProduct(code, products, isActive),
    chosen: products.find(({ id }) => id === bom?.finished_product_id),
    stored: bom && { id: bom.finished_product_id, name: bom.finished_product_name },
    onChoose,
  })
}

const typeName = (type: string): string =>
  type === 'FINISHED_GOODS' || type === 'SEMI_FINISHED' ? SHORT_ITEM_TYPES[type].text : 'صنف'

/**
 * The unit in which bills count the product. Undefined for units that bills do not support, such as packs or
 * metres.
 */
function unitOf(product: ProductAnswer | null): OutputUnit | undefined {
  const key = product?.unit ? normalizeUnit(product.unit) : ''
  return UNITS.find(({ id }) => id === key)?.id
}

/**
 * Explains how to pay these wages, because they would be counted twice if they were also recorded as an
 * expense.
 */
const LABOR_HINT = 'تُستحق مع كل أمر إنتاج. ادفعها بسند صرف على حساب «مصروفات مستحقة»، لا كمصروف رواتب.'
const OVERHEAD_HINT = 'اتركها 0 إذا كنت تسجل الإيجار والكهرباء كمصروفات، وإلا حُسبت مرتين.'

/** A product with another unit than kilograms or pieces offers only its own. */
function unitOptions(product: ProductAnswer | null, stored: string): Html {
  const units =
    product?.unit && !unitOf(product) ? [{ id: stored, name: batchUnit(stored, product.unit) }] : UNITS
  return selectOptions(units, { stored })
}

function studioBody(finished: ProductAnswer | null, bom?: BomView): Html {
  const noCost = html`placeholder="${(0).toFixed(getDecimalPlaces())}"`
  const hint = (text: string) => html`placeholder="${text}"`
  return html`<div class="bom-head">
      ${inputField({ id: 'bom-name', label: 'اسم قائمة المواد / الوصفة', required: true, value: bom?.name, more: hint('مثال: خلطة تصنيع بسكويت الشوفان') })}
      ${inputField({ id: 'bom-code', label: 'كود الوصفة (BOM Code)', type: 'code', value: bom?.code, more: hint('تلقائي: BOM-0001') })}
      ${inputField({ id: 'bom-version', label: 'رقم الإصدار (Version)', type: 'code', value: bom?.version || '1.0', more: hint('1.0') })}
      ${pickerField({ id: 'bom-prod', label: 'المنتج التام أو المجمع المستهدف', required: true })}
      ${inputField({ id: 'bom-yield-qty', label: 'كمية الدفعة القياسية', type: 'amount', required: true, value: bom?.yield_quantity ?? 1 })}
      ${selectField({ id: 'bom-yield-unit', label: 'وحدة القياس', required: true, options: unitOptions(finished, bom?.output_unit ?? 'kg') })}
      ${inputField({ id: 'bom-labor-cost', label: 'عمالة مباشرة للدفعة', hint: LABOR_HINT, type: 'amount', least: 0, value: bom?.labor_cost ?? 0, more: noCost })}
      ${inputField({ id: 'bom-overhead-cost', label: 'مصاريف صناعية غير مباشرة', hint: OVERHEAD_HINT, type: 'amount', least: 0, value: bom?.overhead_cost ?? 0, more: noCost })}
      <div class="field"><span class="field-label">حالة التشغيل</span>
        <label class="check"><input type="checkbox" name="bom-is-active" ${(bom?.is_active ?? 1) !== 0 && html`checked`}>نشطة للاستخدام</label></div>
    </div>
    <h3 class="card-title">مكونات الخامات ومواد التعبئة والتغليف (BOM Components)</h3>
    <div data-picker="components"></div>
    <section class="bom-simulation" aria-label="محاكي احتساب احتياجات أوامر التشغيل">
      <h3 class="card-title">محاكي احتساب احتياجات أوامر التشغيل (Proportional Requirement Scaling Simulator)</h3>
      <label class="inline-field" for="bom-sim-qty">كمية أمر التشغيل التجريبية:
        <input class="input num" inputmode="decimal" id="bom-sim-qty" name="bom-sim-qty" value="10"></label>
      <p class="text-soft">يحسب تلقائياً الكميات المتناسبة والتكلفة الإجمالية لأي كمية تشغيل دون تعديل المخزون أو الحسابات</p>
      <div id="bom-simulated" role="status"></div>
    </section>
    <div class="form-grid">
      ${textareaField({ id: 'bom-notes', label: 'ملاحظات التشغيل والفرن / المكائن', value: bom?.notes, more: hint('تعليمات فنية للتشغيل، درجات الحرارة، معايير الخلط...') })}
      ${textareaField({ id: 'bom-pack-notes', label: 'مواصفات التعبئة والتغليف (Packaging Instructions)', value: bom?.packaging_notes, more: hint('مواصفات التعبئة، نوع العبوات، شروط التخزين...') })}
    </div>
    <section class="invoice-sums" id="bom-estimate" aria-label="ملخص التكاليف التقديرية لشجرة المنتج (BOM Cost Summary)"></section>`
}

function readBill(fields: Fields, items: SentComponent[]) {
  return {
    code: fields['bom-code'].trim() || null,
    name: fields['bom-name'].trim(),
    finished_product_id: fields['bom-prod'],
    version: fields['bom-version'].trim() || '1.0',
    yield_quantity: numberOrZero(fields['bom-yield-qty']),
    output_unit: fields['bom-yield-unit'],
    labor_cost: numberOrZero(fields['bom-labor-cost']),
    overhead_cost: numberOrZero(fields['bom-overhead-cost']),
    is_active: Number(fields['bom-is-active']),
    notes: fields['bom-notes'].trim(),
    packaging_notes: fields['bom-pack-notes'].trim(),
    items,
  }
}

/** The fields that the form can change. The cost and stock of a component change without it. */
const editableFields = ({ raw_material_id, quantity, scrap_percentage, item_category, notes }: BomLine) => ({
  raw_material_id,
  quantity,
  scrap_percentage,
  item_category,
  notes,
})

/** Checks the form before it is sent. */
function refusalOf(bill: ReturnType<typeof readBill>): Failure | undefined {
  if (!bill.name) return refusedField('bom-name', 'اسم قائمة المواد (الوصفة) مطلوب ولا يمكن تركه فارغاً.')
  if (!bill.finished_product_id)
    return refusedField('bom-prod', 'يجب تحديد المنتج التام أو نصف المصنع المستهدف.')
  if (bill.yield_quantity <= 0)
    return refusedField('bom-yield-qty', 'كمية الدفعة القياسية يجب أن تكون أكبر من الصفر.')
  if (bill.items.some(({ quantity }) => quantity <= 0))
    return refused('كمية كل مكون في شجرة المنتج يجب أن تكون أكبر من الصفر.')
  return bill.items.length === 0 ? refused('يجب إضافة مكون واحد على الأقل في قائمة المواد (BOM).') : undefined
}

/**
 * Reports whether the product took over the bill's cost. A warning appears later, so that the first message can be
 * read.
 */
function showSaved({ costSync }: WrittenBom, wasStored: boolean): void {
  const done = wasStored ? 'تم تحديث شجرة المنتج (BOM)' : 'تم إنشاء شجرة المنتج (BOM)'
  const cost = costSync?.synchronized
    ? ` — تمت مزامنة تكلفة المنتج بالمخازن إلى (${moneyText(costSync.newCost)})`
    : ''
  const kept = costSync && !costSync.synchronized && costSync.message
  showToast([`${done}${cost} بنجاح.`, kept].filter(Boolean).join(' '), 'success')
  const warning = costSync && 'warning' in costSync && costSync.warning
  if (warning) setTimeout(() => showToast(`تنبيه تكاليف: ${warning}`, 'warning'), 1500)
}

export const members = addMembers(
  withRight('manufacturing.bom.create', { openAddBomModal }),
  withRight('manufacturing.bom.edit', { openEditBomModal }),
)
