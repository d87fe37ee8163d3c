/** The filter bar of the reports, and the lists that it offers. */
import { matchesProductCategory, OWN_CATEGORY } from '../../../../core/reportMatching.ts'
import {
  act,
  type Choice,
  createPicker,
  DATE_INPUT,
  type Html,
  html,
  icon,
  type Picker,
  type PickerOption,
  placePicker,
  render,
  selectOptions,
} from '../../../kit/index.ts'
import { type EffectiveFiscalYear, session } from '../../../shell/session.ts'
import {
  type Coded,
  type Filters,
  type ListedProduct,
  type Lists,
  type Report,
  state,
  type Year,
} from './state.ts'

const choicesOf = (list: readonly Coded[]): Choice[] => list.map(({ code, name }) => ({ id: code, name }))

/** The lists that are redrawn after each response. */
const LISTS: Readonly<Record<string, () => Html>> = {
  'mfg-filter-fy': () =>
    selectOptions([{ id: 'ALL', name: 'كل السنوات' }, ...state.lists.fiscalYears], {
      stored: state.filters.fiscalYearId,
      none: 'السنة المالية النشطة',
    }),
  'mfg-filter-wh': () =>
    selectOptions(state.lists.warehouses, { stored: state.filters.warehouseId, none: 'كل المستودعات' }),
  'mfg-filter-status': () =>
    selectOptions([{ id: 'ALL', name: 'كل الحالات' }, ...choicesOf(state.lists.statuses)], {
      stored: state.filters.status,
    }),
}

export function drawLists(): void {
  for (const [id, options] of Object.entries(LISTS)) {
    const list = state.container?.querySelector(`#${id}`)
    if (list) render(list, options())
  }
  if (choiceOf(productPicker?.chosen) !== chosenValue()) productPicker?.choose(chosenProduct())
}

/**
 * Takes over the lists of a response. Empty lists of categories or statuses are ignored, because there are
 * always some.
 */
export function adoptLists(offered: Partial<Lists> | null | undefined): void {
  const { lists, filters } = state
  for (const name of ['fiscalYears', 'warehouses', 'products', 'categories', 'statuses'] as const) {
    const list = offered?.[name]
    const isNeeded = name === 'categories' || name === 'statuses'
    if (Array.isArray(list) && !(isNeeded && list.length === 0)) Object.assign(lists, { [name]: list })
  }
  const isOffered = lists.products.some(({ id }) => String(id) === filters.productId)
  if (Array.isArray(offered?.products) && !isOffered) filters.productId = ''
  drawLists()
}

/** The fiscal year that the reports are limited to, or nothing if they cover all. */
export function shownYear(): Year | EffectiveFiscalYear | null | undefined {
  const { fiscalYearId } = state.filters
  if (!fiscalYearId) return session.currentEffectiveFiscalYear
  return state.lists.fiscalYears.find(({ id }) => id === fiscalYearId)
}

const PRODUCT_FIELD = 'mfg-filter-prod'
const CATEGORY = 'CAT:'
const PRODUCT = 'PROD:'

/**
 * One field offers both categories and products, which differ by a prefix. A value without a prefix is a
 * product.
 */
export function readProductChoice(value: string): Partial<Filters> {
  if (!value) return { category: '', productId: '' }
  if (value.startsWith(CATEGORY)) return { category: value.slice(CATEGORY.length), productId: '' }
  return { productId: value.startsWith(PRODUCT) ? value.slice(PRODUCT.length) : value }
}

type Offered = Coded | ListedProduct

function choiceOf(row: Offered | null | undefined): string {
  if (!row) return ''
  return 'sku' in row ? `${PRODUCT}${row.id}` : `${CATEGORY}${row.code}`
}

function chosenValue(): string {
  const { category, productId } = state.filters
  if (productId) return `${PRODUCT}${productId}`
  return category && `${CATEGORY}${category}`
}

/** Once something is chosen, the products of its category come first. */
function offeredProducts(): Offered[] {
  const { filters, lists } = state
  const { category: code } = filters
  const products = code ? lists.products.filter((one) => matchesProductCategory(one, code)) : lists.products
  return chosenValue() ? [...products, ...lists.categories] : [...lists.categories, ...products]
}

const productOption = (row: Offered): PickerOption => ({
  id: choiceOf(row),
  name: row.name,
  ...('sku' in row ? { code: row.sku } : { note: 'كل أصناف التصنيف' }),
})

const chosenProduct = (): Offered | null =>
  offeredProducts().find((row) => choiceOf(row) === chosenValue()) ?? null

let productPicker: Picker<Offered> | undefined

/** Puts the product picker into the filter bar. `change` is called with the value that the user chooses. */
export function placeProductPicker(bar: Element, change: (choice: string) => unknown): void {
  productPicker = createPicker<Offered>({
    id: PRODUCT_FIELD,
    placeholder: 'كل المنتجات',
    // A getter, because each response brings new lists, even while the user is searching.
    get rows() {
      return offeredProducts()
    },
    show: productOption,
    chosen: chosenProduct(),
    onChoose: (row) => choiceOf(row) !== chosenValue() && change(choiceOf(row)),
  })
  placePicker(bar, productPicker)
}

const categoryName = (code: string): string =>
  state.lists.categories.find((one) => one.code === code)?.name ?? code.replace(OWN_CATEGORY, '')

/** Describes the dates and filters of a report, for print and workbooks. */
export function scopeOf({ filters = {} }: Report): string {
  const { warehouses, products, statuses } = state.lists
  const { dateFrom, dateTo, warehouseId, category, productId, status, search } = filters
  const product = products.find(({ id }) => String(id) === productId)
  const conditions: readonly (readonly [label: string, value: string | null | undefined])[] = [
    ['من تاريخ', dateFrom],
    ['إلى تاريخ', dateTo],
    ['المستودع', warehouseId && (warehouses.find(({ id }) => id === warehouseId)?.name ?? warehouseId)],
    ['التصنيف', category && categoryName(category)],
    ['الصنف', productId && (product ? `${product.name} (${product.sku ?? ''})` : productId)],
    ['حالة الأمر', status && (statuses.find(({ code }) => code === status)?.name ?? status)],
    ['بحث', search],
  ]
  const texts = conditions.flatMap(([label, value]) => (value && value !== 'ALL' ? `${label}: ${value}` : []))
  return [...(dateFrom || dateTo ? [] : ['كل الفترات']), ...texts].join(' | ')
}

export interface FilterHandlers {
  change(name: keyof Filters, event: { currentTarget: HTMLElement }): unknown
  search(event: { currentTarget: HTMLElement }): unknown
  reset(): unknown
}

export function filterBar({ change, search, reset }: FilterHandlers): Html {
  const { dateFrom, dateTo, search: wanted } = state.filters
  const field = (id: string, label: string, control: Html) =>
    html`<div class="field"><label class="field-label" for="${id}">${label}</label>${control}</div>`
  const list = (id: string, label: string, attribute: Html) =>
    field(id, label, html`<select class="input" id="${id}" ${attribute}>${LISTS[id]?.()}</select>`)
  const day = (id: string, label: string, name: 'dateFrom' | 'dateTo', value: string) =>
    field(id, label, html`<input ${DATE_INPUT} id="${id}" value="${value}" ${act('change', change, name)}>`)
  return html`${list('mfg-filter-fy', 'السنة المالية', act('change', change, 'fiscalYearId'))}
    ${day('mfg-filter-from', 'من تاريخ', 'dateFrom', dateFrom)}
    ${day('mfg-filter-to', 'إلى تاريخ', 'dateTo', dateTo)}
    ${list('mfg-filter-wh', 'المستودع', act('change', change, 'warehouseId'))}
    ${field(PRODUCT_FIELD, 'المنتج / الصنف', html`<input id="${PRODUCT_FIELD}">`)}
    ${list('mfg-filter-status', 'حالة أمر الإنتاج', act('change', change, 'status'))}
    ${field(
      'mfg-filter-search',
      'بحث سريع',
      html`<input class="input" type="search" id="mfg-filter-search" autocomplete="off" placeholder="كود أو رقم أو اسم..."
        value="${wanted}" ${act('input', search)}>`,
    )}
    <button type="button" class="btn" id="mfg-filter-reset-btn" ${act('click', reset)}>${icon('unfilter')}إعادة ضبط الفلاتر</button>`
}
