/** What happens to product codes that are scanned into a form. */
import type { Product } from '../../../src/stock/products/products.ts'
import { callApi, type Picker, showToast, typedNumber } from '../../kit/index.ts'
import { noMatchText } from '../../shell/listRights.ts'

const NOT_KNOWN = 'كود الصنف / الباركود غير مسجل بالنظام'

/** Adds one piece. A focused field is selected, so that the next typed digit replaces the quantity. */
export function addPiece(quantity: HTMLInputElement): void {
  quantity.value = String((typedNumber(quantity) || 0) + 1)
  quantity.dispatchEvent(new Event('input', { bubbles: true }))
  if (document.activeElement === quantity) quantity.select()
}

/**
 * For forms with a single product: scanning it again adds a piece, scanning another one replaces it and counts from 1.
 */
export function takeNextScan<T extends { id: string }>(
  picker: Picker<T>,
  product: T,
  quantity: HTMLInputElement,
): void {
  if (picker.chosen?.id !== product.id) {
    if (picker.chosen) showToast('السند لصنف واحد: حلّ هذا الصنف محل الصنف السابق.', 'warning')
    picker.choose(product)
    quantity.value = ''
  }
  addPiece(quantity)
}

/**
 * Asks the server for a code that the page does not know, because a colleague may have just added the product. Adds the
 * product to `products`, or tells the user that there is none.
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
  const stored = answer.ok && answer.data?.id ? answer.data : undefined
  const found = stored && isOffered(stored) ? stored : undefined
  if (stored && !found && !stored.is_active) showToast(`الصنف (${stored.name}) مؤرشف.`, 'warning')
  else if (!found) showToast(noMatchText('products', NOT_KNOWN), 'warning')
  const known = products.find(({ id }) => id === found?.id)
  if (found && !known) products.push(found)
  return known ?? found
}
