/** The field above the lines: a name, a code or a barcode, typed or scanned, becomes a line. */
import { keepsStock } from '../../../../core/itemTypes.ts'
import type { Product } from '../../../../src/stock/products/products.ts'
import { moneyText } from '../../../engines/index.ts'
import { numberText } from '../../../frame/index.ts'
import {
  callApi,
  comparable,
  createPicker,
  matchRank,
  type Picker,
  showStep,
  showToast,
} from '../../../kit/index.ts'
import type { Side } from '../sides.ts'
import { baseRate } from './units.ts'

const NOT_KNOWN = 'كود الصنف / الباركود غير مسجل بالنظام'

/** The code on the goods counts before any name that contains the same digits. */
const hasCode = ({ sku, barcode }: Product, text: string): boolean =>
  [sku, barcode].some((code) => code?.toLowerCase() === text)

export function createQuickSearch(
  side: Side,
  products: Product[],
  add: (product: Product) => void,
): Picker<Product> {
  const names = new WeakMap<Product, ReturnType<typeof comparable>>()
  const show = (product: Product) => ({
    id: product.id,
    name: product.name,
    code: product.barcode || product.sku,
    note: [
      moneyText(baseRate(side, product)),
      ...(keepsStock(product) ? [`رصيد: ${numberText(product.stock_quantity)}`] : []),
    ].join(' | '),
  })
  const nameOf = (product: Product) => {
    const known =
      names.get(product) ??
      comparable({ ...show(product), code: `${product.sku} ${product.barcode ?? ''}`, note: '' })
    names.set(product, known)
    return known
  }
  const typed = () => input.value.trim().toLowerCase()
  const picker: Picker<Product> = createPicker<Product>({
    id: side === 'sales' ? 'sinv-product-search' : 'pinv-product-search',
    name: '',
    label: 'إضافة سريعة للأصناف',
    placeholder: 'اكتب اسم الصنف أو كود SKU أو امسح الباركود ثم اضغط Enter للإضافة المباشرة...',
    nothing: 'لم يتم العثور على صنف مطابق للبحث',
    rows: products,
    limit: 30,
    show,
    rank: (product, words) => {
      if (words.length > 0 && hasCode(product, typed())) return -1
      return matchRank(nameOf(product), words)
    },
    onChoose: (product) => {
      if (!product) return
      add(product)
      showStep(`تمت إضافة الصنف: ${product.name}`, picker.element)
      // The next scan may follow at once.
      picker.choose(null)
      input.focus()
    },
  })
  const input = picker.element.querySelector('.picker-input') as HTMLInputElement
  input.addEventListener('keydown', ({ key }) => {
    if (key === 'Enter' && typed() && !picker.element.querySelector('.picker-option'))
      void askServer(input.value.trim())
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
    picker.choose(known ?? answer.data)
  }
  return picker
}
