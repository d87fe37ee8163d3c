/** The fields of a product, shared by the dialogs for a new and for a stored one. */
import { ITEM_TYPES } from '../../../../core/choices.ts'
import { numberOrZero, round } from '../../../../core/numbers.ts'
import { normalizeArabic } from '../../../../core/text.ts'
import { SUPPORTED_UNITS } from '../../../../core/units.ts'
import type { ProductAnswer } from '../../../../src/stock/products/products.ts'
import type { WarehouseAnswer } from '../../../../src/stock/warehouses/warehouses.ts'
import { getCurrencyLabelAr, getDecimalPlaces } from '../../../engines/index.ts'
import { badge, numberText, roundDec } from '../../../frame/index.ts'
import {
  act,
  codedChoices,
  type FieldValues,
  type Html,
  html,
  inputField,
  selectField,
  selectOptions,
  typedNumber,
} from '../../../kit/index.ts'
import { addMembers } from '../../../shell/modules.ts'
import { unitKey } from '../units.ts'

export type Prefix = 'prod' | 'edit-prod'
export type Fields = Record<string, string>
type Price = 'cost' | 'sale'

/** `prefix` begins the ids of the fields. */
export function productFields(prefix: Prefix, product?: ProductAnswer, costHint?: string): Html {
  const hint = (text: string) => html`placeholder="${text}"`
  const price = (value: number | undefined) => (product ? (value ?? 0) : '0.00')
  const pack = product?.pack_unit ? product : undefined
  const typingAttributes = (isTyped: boolean) =>
    html`${act('input', enterPrice, prefix)} ${isTyped && html`data-typed`}`
  // If a product with a pack has no price for a piece, the user has left it at 0 on purpose.
  const piecePrice = (of: Price) => typingAttributes(Boolean(product?.[`${of}_price`] || pack))
  const packPrice = (of: Price) =>
    html`${hint('تلقائي أو مخصص')} ${typingAttributes(pack !== undefined && hasOwnPackPrice(pack, of))}`
  const packPart = (text: string) => html`${hint(text)} ${act('input', calcProductPackPrices, prefix)}`
  const currency = getCurrencyLabelAr()
  return html`<div class="form-grid">
    ${inputField({ id: `${prefix}-sku`, label: 'كود الصنف (SKU)', type: 'scanned', value: product?.sku, more: product ? undefined : hint('اتركه فارغاً للتوليد التلقائي') })}
    ${inputField({ id: `${prefix}-barcode`, label: 'الباركود الدولي', type: 'scanned', value: product?.barcode, more: hint('الباركود / EAN-13') })}
    ${inputField({ id: `${prefix}-name`, label: 'اسم المنتج أو الخدمة', required: true, wide: true, value: product?.name, more: html`${hint('مثال: كابلات نحاسية معزولة 16مم')} ${!product && html`autofocus`}` })}
    ${selectField({
      id: `${prefix}-item-type`,
      label: 'نوع الصنف (التصنيف التصنيعي)',
      required: true,
      options: selectOptions(codedChoices(ITEM_TYPES), {
        stored: product?.item_type || 'FINISHED_GOODS',
      }),
    })}
    ${inputField({ id: `${prefix}-mfg-notes`, label: 'ملاحظات ومواصفات التصنيع (اختياري)', value: product?.manufacturing_notes, more: hint('ملاحظات فنية، مواصفات خلط، درجة نقاء...') })}
    ${inputField({ id: `${prefix}-cost`, label: 'سعر التكلفة', type: 'amount', least: 0, value: price(product?.cost_price), hint: costHint, more: piecePrice('cost') })}
    ${inputField({ id: `${prefix}-sale`, label: 'سعر البيع', type: 'amount', least: 0, value: price(product?.sale_price), more: piecePrice('sale') })}
    ${selectField({
      id: `${prefix}-unit`,
      label: 'وحدة القياس',
      required: true,
      options: unitOptions(product?.unit),
      hint: product?.has_moved ? undefined : 'اختر ما تُحسب به كمياته: لا تتغير الوحدة بعد أول حركة للصنف.',
    })}
    <fieldset class="field-wide form-grid pack-fields">
      <legend>وحدات التعبئة والتجزئة (الكرتونة / العبوة) — اختياري</legend>
      <p class="field-wide text-soft">يدعم البيع والشراء بالكرتونة والتحويل التلقائي للوحدات الأساسية</p>
      ${inputField({ id: `${prefix}-pack-unit`, label: 'اسم وحدة التعبئة (الكرتونة)', value: pack?.pack_unit, more: packPart('مثال: كرتونة، علبة، دستة') })}
      ${inputField({ id: `${prefix}-pack-pieces`, label: 'عدد القطع بالكرتونة', type: 'amount', least: 1, value: pack?.pieces_per_pack, more: packPart('مثال: 12 أو 24') })}
      ${inputField({ id: `${prefix}-pack-sale`, label: `سعر بيع الكرتونة (${currency})`, type: 'amount', least: 0, value: pack?.pack_sale_price, more: packPrice('sale') })}
      ${inputField({ id: `${prefix}-pack-cost`, label: `تكلفة الكرتونة (${currency})`, type: 'amount', least: 0, value: pack?.pack_cost_price, more: packPrice('cost') })}
    </fieldset>
  </div>`
}

/** A stored unit outside the supported ones stays among the choices. */
function unitOptions(stored: string | undefined): Html {
  const units = SUPPORTED_UNITS.map(({ key, labelFull }) => ({ id: key, name: labelFull }))
  const key = unitKey(stored)
  return selectOptions(units, { stored: units.some(({ id }) => id === key) ? key : stored })
}

/** Whether the stored price of a pack differs from that of its pieces. The user must have typed it then. */
function hasOwnPackPrice(product: ProductAnswer, of: Price): boolean {
  const stored = product[`pack_${of}_price`]
  return stored !== null && stored !== roundDec(product[`${of}_price`] * product.pieces_per_pack)
}

const isWholePack = (unit: string, pieces: number): boolean => unit.trim() !== '' && pieces > 0

/** A price that the user types stays. Once its field is empty, it follows from the other price again. */
function enterPrice(prefix: Prefix, { currentTarget }: { currentTarget: HTMLElement }): void {
  const field = currentTarget as HTMLInputElement
  if (field.value.trim()) field.dataset.typed = ''
  else delete field.dataset.typed
  calcProductPackPrices(prefix)
}

/**
 * Computes the price of the pack from that of a piece. If the user has typed only the price of the pack, computes that of a
 * piece: the value of the stock depends on it.
 */
function calcProductPackPrices(prefix: Prefix): void {
  const input = (name: string) => document.getElementById(`${prefix}-${name}`) as HTMLInputElement | null
  const pieces = typedNumber(input('pack-pieces'))
  const hasPack = isWholePack(input('pack-unit')?.value ?? '', pieces)
  const decimals = getDecimalPlaces()
  for (const price of ['cost', 'sale'] as const) {
    const piece = input(price)
    const pack = input(`pack-${price}`)
    if (!piece || !pack) continue
    if (!('typed' in pack.dataset)) {
      const worth = hasPack ? typedNumber(piece) * pieces : 0
      pack.value = worth > 0 ? roundDec(worth, decimals).toFixed(decimals) : ''
    } else if (hasPack && !('typed' in piece.dataset)) {
      const worth = (typedNumber(pack) || 0) / pieces
      // Costs are stored with up to four decimals.
      piece.value = price === 'sale' ? roundDec(worth, decimals).toFixed(decimals) : String(round(worth, 4))
    }
  }
}

/** The entered values under the server's names. */
export function readProductForm(prefix: Prefix, fields: Fields) {
  const read = (name: string) => fields[`${prefix}-${name}`] ?? ''
  const hasPack = isWholePack(read('pack-unit'), numberOrZero(read('pack-pieces')))
  const packPrice = (name: string) => (hasPack && read(name) !== '' ? numberOrZero(read(name)) : null)
  return {
    sku: read('sku'),
    barcode: read('barcode'),
    name: read('name'),
    cost_price: read('cost'),
    sale_price: read('sale'),
    unit: read('unit'),
    pack_unit: hasPack ? read('pack-unit').trim() : null,
    pieces_per_pack: hasPack ? numberOrZero(read('pack-pieces')) : 1,
    pack_sale_price: packPrice('pack-sale'),
    pack_cost_price: packPrice('pack-cost'),
    min_quantity: read('min'),
    item_type: read('item-type') || 'FINISHED_GOODS',
    manufacturing_notes: read('mfg-notes').trim() || null,
  }
}

export interface Checklist {
  itemClass: 'prod-wh-item' | 'edit-prod-wh-item'
  label: string
  hint: string
  required?: boolean
  search: string
  rows: readonly WarehouseAnswer[]
  ticked(warehouse: WarehouseAnswer, index: number): boolean
  note(warehouse: WarehouseAnswer): Html | false
}

/** A searchable list of checkboxes for the warehouses that may hold the product. */
export function warehouseChecklist(list: Checklist): Html {
  const { itemClass, label, hint, required, search, rows } = list
  return html`<div class="field">
    <div class="account-row">
      <span class="field-label">${label}${required && html` <span class="field-mark">*</span>`} <small class="text-soft">${hint}</small></span>
      <button type="button" class="btn btn-sm btn-quiet" ${act('click', toggleSelectAllWarehouses, itemClass, true)}>تحديد الكل</button>
    </div>
    <input type="search" class="input" placeholder="${search}" aria-label="${search}"
      ${act('input', filterBySearch, itemClass)}>
    <div class="warehouse-checklist">${rows.map(
      (
        warehouse,
        index,
      ) => html`<label class="check"><input type="checkbox" class="${itemClass}" name="${itemClass}-${warehouse.id}"
          value="${warehouse.id}" ${list.ticked(warehouse, index) && html`checked`}>
        <span class="warehouse-text"><b>${warehouse.code}</b> — ${warehouse.name} ${itemClass === 'prod-wh-item' && list.note(warehouse)}</span>
        ${itemClass === 'edit-prod-wh-item' && list.note(warehouse)}</label>`,
    )}</div>
  </div>`
}

export const defaultBadge = ({ is_default }: WarehouseAnswer): Html | false =>
  Boolean(is_default) && badge('افتراضي', 'success')

export const balanceNote = (quantity: number): Html =>
  html`<small class="text-soft">الرصيد: ${numberText(quantity)}</small>`

const boxesOf = (itemClass: string): HTMLInputElement[] => [
  ...document.querySelectorAll<HTMLInputElement>(`input.${itemClass}`),
]

export const tickedWarehouses = (itemClass: Checklist['itemClass'], fields: FieldValues<Fields>): string[] =>
  Object.entries(fields)
    .filter(([name, isTicked]) => isTicked && name.startsWith(`${itemClass}-`))
    .map(([name]) => name.slice(itemClass.length + 1))

const filterBySearch = (itemClass: string, { currentTarget }: { currentTarget: HTMLElement }) =>
  filterWarehouseCheckboxes((currentTarget as HTMLInputElement).value, itemClass)

function filterWarehouseCheckboxes(query: string, itemClass: string): void {
  const wanted = normalizeArabic(query)
  for (const box of boxesOf(itemClass)) {
    const row = box.closest('label') as HTMLElement
    row.hidden = !normalizeArabic(row.querySelector('.warehouse-text')?.textContent).includes(wanted)
  }
}

/** Includes the warehouses that the search has hidden. */
function toggleSelectAllWarehouses(itemClass: string, select: boolean): void {
  for (const box of boxesOf(itemClass)) box.checked = select
}

export const members = addMembers({
  calcProductPackPrices,
  filterWarehouseCheckboxes,
  toggleSelectAllWarehouses,
})
