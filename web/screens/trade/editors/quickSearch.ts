/** The field above the lines: a name, a code or a barcode, typed or scanned, becomes a line. */
import { keepsStock } from '../../../../core/itemTypes.ts'
import type { Product } from '../../../../src/stock/products/products.ts'
import { moneyText } from '../../../engines/index.ts'
import { numberText } from '../../../frame/index.ts'
import { callApi, createPicker, type Picker, showStep, showToast } from '../../../kit/index.ts'
import { productOption } from '../../stock/productOption.ts'
import type { Side } from '../sides.ts'
import { baseRate } from './units.ts'

const NOT_KNOWN = 'كود الصنف / الباركود غير مسجل بالنظام'

export function createQuickSearch(
  side: Side,
  products: Product[],
  add: (product: Product) => void,
): Picker<Product> {
  const typed = () => input.value.trim()
  const take = (product: Product) => {
    add(product)
    showStep(`تمت إضافة الصنف: ${product.name}`, picker.element)
  }
  const picker: Picker<Product> = createPicker<Product>({
    id: side === 'sales' ? 'sinv-product-search' : 'pinv-product-search',
    name: '',
    label: 'إضافة سريعة للأصناف',
    placeholder: 'اكتب اسم الصنف أو كود SKU أو امسح الباركود ثم اضغط Enter للإضافة المباشرة...',
    nothing: 'لم يتم العثور على صنف مطابق للبحث',
    rows: products,
    takesBest: true,
    show: (product) =>
      productOption(
        product,
        [
          moneyText(baseRate(side, product)),
          ...(keepsStock(product) ? [`رصيد: ${numberText(product.stock_quantity)}`] : []),
        ].join(' | '),
      ),
    onChoose: (product) => {
      if (!product) return
      take(product)
      // The next scan may follow at once.
      picker.choose(null)
      input.focus()
    },
  })
  const input = picker.element.querySelector('.picker-input') as HTMLInputElement
  /** What the server is being asked about the last scan. Pressing the Enter key once more is no other scan. */
  let asked: Promise<void> | undefined
  input.addEventListener('input', () => {
    asked = undefined
  })
  input.addEventListener('keydown', async ({ key }) => {
    if (key !== 'Enter' || asked || !typed() || picker.element.querySelector('.picker-option')) return
    // The next scan takes the place of this one, and is not added to it.
    input.select()
    const question = askServer(typed())
    asked = question
    await question
    if (asked === question) asked = undefined
  })

  /** A product that somebody has added since the dialog was opened. */
  async function askServer(code: string): Promise<void> {
    const answer = await callApi<Product>(
      'GET',
      `tenant/lookup?type=product&query=${encodeURIComponent(code)}`,
    )
    if (!answer.ok || !answer.data?.id) {
      const isUnknown = answer.ok || answer.status === 404
      return showToast(isUnknown ? NOT_KNOWN : answer.message, isUnknown ? 'warning' : 'error')
    }
    const known = products.find(({ id }) => id === answer.data.id)
    if (!known) products.push(answer.data)
    if (typed() === code) picker.choose(known ?? answer.data)
    else take(known ?? answer.data)
  }
  return picker
}
