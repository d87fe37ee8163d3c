/** The filter bar, and the lists that it offers. */
import { matchesProductCategory, OWN_CATEGORY } from '../../../../core/reportMatching.ts'
import {
  type ActEvent,
  act,
  type Choice,
  DATE_INPUT,
  type Html,
  html,
  icon,
  plainBidi,
  render,
  selectOptions,
} from '../../../kit/index.ts'
import { type Coded, type Filters, type ListedProduct, type Lists, type Report, state } from './state.ts'

const choicesOf = (list: readonly Coded[]): Choice[] => list.map(({ code, name }) => ({ id: code, name }))

/** The lists that are drawn anew with each answer. */
const LISTS: Readonly<Record<string, () => Html>> = {
  'mfg-filter-fy': () =>
    selectOptions([{ id: 'ALL', name: 'كل السنوات' }, ...state.lists.fiscalYears], {
      stored: state.filters.fiscalYearId,
      none: 'السنة المالية النشطة',
    }),
  'mfg-filter-wh': () =>
    selectOptions(state.lists.warehouses, { stored: state.filters.warehouseId, none: 'كل المستودعات' }),
  'mfg-filter-prod': productOptions,
  'mfg-filter-status': () =>
    selectOptions([{ id: 'ALL', name: 'كل الحالات' }, ...choicesOf(state.lists.statuses)], {
      stored: state.filters.status,
    }),
}

/**
 * The list through which somebody goes by keys without opening it. Each step is a choice already, by which the products
 * are put in another order: he would never get past the first. So they keep theirs until he opens the list or leaves it.
 */
let steppedThrough: HTMLElement | undefined

export function drawLists(): void {
  for (const [id, options] of Object.entries(LISTS)) {
    const list = state.container?.querySelector(`#${id}`)
    if (list && list !== steppedThrough) render(list, options())
  }
}

function step({ key, altKey, currentTarget }: ActEvent<'keydown'>): void {
  if (altKey || ['Enter', ' ', 'F4'].includes(key)) endSteps()
  else steppedThrough = currentTarget
}

function endSteps(): void {
  if (!steppedThrough) return
  steppedThrough = undefined
  drawLists()
}

/** Takes over what the server offers. Kinds of products and states of orders are never none. */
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

const CATEGORY = 'CAT:'
const PRODUCT = 'PROD:'

/** One list holds the kinds of products and the products. What is not marked as either is a product. */
export function readProductChoice(value: string): Partial<Filters> {
  if (!value) return { category: '', productId: '' }
  if (value.startsWith(CATEGORY)) return { category: value.slice(CATEGORY.length), productId: '' }
  return { productId: value.startsWith(PRODUCT) ? value.slice(PRODUCT.length) : value }
}

const option = (value: string, text: string, isChosen = false): Html =>
  html`<option value="${value}" ${isChosen && html`selected`}>${plainBidi(text)}</option>`

const group = (label: string, options: readonly Html[]): Html =>
  html`${options.length > 0 && html`<optgroup label="── ${label} ──">${options}</optgroup>`}`

const nameOf = ({ name, sku }: ListedProduct): string => `${name} (${sku ?? ''})`
const productOption = (product: ListedProduct): Html => option(`${PRODUCT}${product.id}`, nameOf(product))
const categoryOption = ({ code, name }: Coded): Html => option(`${CATEGORY}${code}`, name)

function productOptions(): Html {
  const { filters, lists } = state
  const { category: code, productId } = filters
  const category = categoryName(code)
  const others = lists.categories.filter((one) => one.code !== code).map(categoryOption)
  const products = code ? lists.products.filter((one) => matchesProductCategory(one, code)) : lists.products

  if (productId) {
    const chosen = lists.products.find(({ id }) => String(id) === productId)
    const rest = products.filter((one) => one !== chosen)
    return html`${option(`${PRODUCT}${productId}`, `صنف: ${chosen ? nameOf(chosen) : `صنف محدد (${productId})`}`, true)}
      ${code && option(`${CATEGORY}${code}`, `كل أصناف (${category})`)}
      ${option('', 'كل المنتجات (إلغاء التحديد)')}
      ${group(code ? `باقي أصناف (${category})` : 'باقي الأصناف', rest.map(productOption))}
      ${group('تصنيفات الأصناف', others)}`
  }
  if (code)
    return html`${option(`${CATEGORY}${code}`, `${category} (كل أصناف التصنيف)`, true)}
      ${option('', 'كل المنتجات (إلغاء فلتر التصنيف)')}
      ${
        products.length > 0
          ? group(`أصناف تصنيف (${category}) [${products.length}]`, products.map(productOption))
          : html`<option disabled>لا توجد منتجات مسجلة في هذا التصنيف</option>`
      }
      ${group('تغيير التصنيف', others)}`
  return html`${option('', 'كل المنتجات', true)}
    ${group('تصنيفات الأصناف', others)}
    ${group(`قائمة المنتجات والأصناف (${products.length})`, products.map(productOption))}`
}

const categoryName = (code: string): string =>
  state.lists.categories.find((one) => one.code === code)?.name ?? code.replace(OWN_CATEGORY, '')

/** What a report is about, for whoever reads it without the bar: its days, and whatever else it was held to. */
export function scopeOf({ filters = {} }: Report): string {
  const { warehouses, products, statuses } = state.lists
  const { dateFrom, dateTo, warehouseId, category, productId, status, search } = filters
  const product = products.find(({ id }) => String(id) === productId)
  const held: readonly (readonly [label: string, value: string | null | undefined])[] = [
    ['من تاريخ', dateFrom],
    ['إلى تاريخ', dateTo],
    ['المستودع', warehouseId && (warehouses.find(({ id }) => id === warehouseId)?.name ?? warehouseId)],
    ['التصنيف', category && categoryName(category)],
    ['الصنف', productId && (product ? nameOf(product) : productId)],
    ['حالة الأمر', status && (statuses.find(({ code }) => code === status)?.name ?? status)],
    ['بحث', search],
  ]
  const said = held.flatMap(([label, value]) => (value && value !== 'ALL' ? `${label}: ${value}` : []))
  return [...(dateFrom || dateTo ? [] : ['كل الفترات']), ...said].join(' | ')
}

/** What the bar does when something in it is changed. */
export interface FilterActs {
  change(name: keyof Filters, event: { currentTarget: HTMLElement }): unknown
  changeProduct(event: { currentTarget: HTMLElement }): unknown
  search(event: { currentTarget: HTMLElement }): unknown
  reset(): unknown
}

export function filterBar({ change, changeProduct, search, reset }: FilterActs): Html {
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
    ${list('mfg-filter-prod', 'المنتج / الصنف', html`${act('change', changeProduct)} ${act('keydown', step)} ${act('mousedown', endSteps)} ${act('blur', endSteps)}`)}
    ${list('mfg-filter-status', 'حالة أمر الإنتاج', act('change', change, 'status'))}
    ${field(
      'mfg-filter-search',
      'بحث سريع',
      html`<input class="input" type="search" id="mfg-filter-search" autocomplete="off" placeholder="كود أو رقم أو اسم..."
        value="${wanted}" ${act('input', search)}>`,
    )}
    <button type="button" class="btn" id="mfg-filter-reset-btn" ${act('click', reset)}>${icon('unfilter')}إعادة ضبط الفلاتر</button>`
}
