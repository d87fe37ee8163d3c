/*
 * Filters of the manufacturing reports. The server applies them to report rows, and the page to its list of
 * products.
 */
import { normalizeArabic, textOf } from './text.ts'

/** A blank search matches every row. */
export function matchesSearch<Row extends object>(
  row: Row,
  search: string | null | undefined,
  fields: readonly (keyof Row)[],
): boolean {
  if (!search) return true
  const normalizedSearch = normalizeArabic(search)
  return (
    normalizedSearch === '' || fields.some((field) => normalizeArabic(row[field]).includes(normalizedSearch))
  )
}

const PACKAGING = /تعبئة|تغليف|تعبئه|كرتون|packaging|packing/i

/** The columns that classify a product. */
export interface ClassifiedProduct {
  item_type?: string | null
  category?: string | null
  name?: string | null
  /** The category on its line of a bill of materials. */
  item_category?: string | null
}

const codeOf = (value: unknown): string => textOf(value).toUpperCase()

/** The prefix of a filter that names one of the company's own categories instead of a product type. */
export const OWN_CATEGORY = 'CAT:'

export const FINISHED_GOODS: readonly string[] = ['FINISHED_GOODS', 'FINISHED_GOOD']
export const RAW_MATERIALS: readonly string[] = ['RAW_MATERIAL', 'RAW_MATERIALS']

/**
 * The type of a product decides. Its category and name count only without a type, because users choose them freely:
 * "مياه - كرتونة 12" is no packaging.
 */
export function isPackagingItem({ item_type, category, name, item_category }: ClassifiedProduct): boolean {
  const type = codeOf(item_type)
  if ([codeOf(item_category), type].includes('PACKAGING')) return true
  return !type && PACKAGING.test(`${category ?? ''} ${name ?? ''}`)
}

/** `wanted` is a product type, or `CAT:` and the name of a category. */
export function matchesProductCategory(
  product: ClassifiedProduct,
  wanted: string | null | undefined,
): boolean {
  const filter = textOf(wanted)
  if (!filter || filter === 'ALL') return true
  const category = codeOf(product.category)
  if (filter.startsWith(OWN_CATEGORY)) return category === codeOf(filter.slice(OWN_CATEGORY.length))

  const code = filter.toUpperCase()
  const type = codeOf(product.item_type)
  const onBill = codeOf(product.item_category)
  if (code === 'PACKAGING') return isPackagingItem(product)
  if (RAW_MATERIALS.includes(code))
    return (
      !isPackagingItem(product) && (type === 'RAW_MATERIAL' || ['MATERIAL', 'RAW_MATERIAL'].includes(onBill))
    )
  if (FINISHED_GOODS.includes(code))
    return !isPackagingItem(product) && ([...FINISHED_GOODS, 'PRODUCT'].includes(type) || (!type && !onBill))
  if (['SEMI_FINISHED', 'SERVICE'].includes(code)) return type === code
  return type === code || category === code
}
