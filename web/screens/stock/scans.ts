/** What becomes of the codes of products that are scanned into a form. */
import type { Product } from '../../../src/stock/products/products.ts'
import { callApi, type Picker, showToast, typedNumber } from '../../kit/index.ts'
import { nothingIn } from '../../shell/lists.ts'

const NOT_KNOWN = 'كود الصنف / الباركود غير مسجل بالنظام'

/** One piece more. What is typed next takes the place of the whole amount. */
export function countPiece(quantity: HTMLInputElement): void {
  quantity.value = String((typedNumber(quantity) || 0) + 1)
  quantity.dispatchEvent(new Event('input', { bubbles: true }))
  if (document.activeElement === quantity) quantity.select()
}

/** In a form for one product, another scan of it is another piece, and one of another product takes the place of all. */
export function takeNextScan<T extends { id: string }>(
  picker: Picker<T>,
  product: T,
  quantity: HTMLInputElement,
): void {
  if (picker.chosen?.id !== product.id) {
    picker.choose(product)
    quantity.value = ''
  }
  countPiece(quantity)
}

/**
 * The product with a code that none of the page has: a colleague may have added it since. It joins those that are offered.
 * Where there is none, the user is told.
 */
export async function findNewProduct<T extends { id: string }>(
  code: string,
  products: T[],
  isOffered: (product: T) => boolean = () => true,
): Promise<T | undefined> {
  const answer = await callApi<Product & T>(
    'GET',
    `tenant/lookup?type=product&query=${encodeURIComponent(code)}`,
  )
  if (!answer.ok && answer.status !== 404) {
    showToast(answer.message, 'error')
    return undefined
  }
  const found = answer.ok && answer.data?.id && isOffered(answer.data) ? answer.data : undefined
  if (!found) showToast(nothingIn('products', NOT_KNOWN), 'warning')
  const known = products.find(({ id }) => id === found?.id)
  if (found && !known) products.push(found)
  return known ?? found
}
