/** The search field above the lines of an invoice: a name, code or barcode, typed or scanned, becomes a line. */
import { keepsStock } from '../../../../core/itemTypes.ts'
import type { Product } from '../../../../src/stock/products/products.ts'
import { costText } from '../../../engines/index.ts'
import { numberText } from '../../../frame/index.ts'
import { createPicker, type Picker, showDialogToast } from '../../../kit/index.ts'
import { noMatchText } from '../../../shell/listRights.ts'
import { isActive } from '../../stock/activeRecords.ts'
import { productOption } from '../../stock/productOption.ts'
import { findNewProduct } from '../../stock/scans.ts'
import type { Side } from '../sides.ts'
import { baseRate } from './units.ts'

export function createQuickSearch(
  side: Side,
  products: Product[],
  add: (product: Product) => void,
): Picker<Product> {
  const take = (product: Product) => {
    add(product)
    showDialogToast(`تمت إضافة الصنف: ${product.name}`, picker.element)
  }
  const picker: Picker<Product> = createPicker<Product>({
    id: side === 'sales' ? 'sinv-product-search' : 'pinv-product-search',
    name: '',
    label: 'إضافة سريعة للأصناف',
    placeholder: 'اكتب اسم الصنف أو كود SKU أو امسح الباركود ثم اضغط Enter للإضافة المباشرة...',
    noMatchText: noMatchText('products', 'لم يتم العثور على صنف مطابق للبحث'),
    rows: products,
    takesFirst: true,
    isEmptiedByChoice: true,
    findCode: (code) => findNewProduct(code, products, isActive),
    show: (product) =>
      productOption(
        product,
        [
          costText(baseRate(side, product)),
          ...(keepsStock(product) ? [`رصيد: ${numberText(product.stock_quantity)}`] : []),
        ].join(' | '),
      ),
    onChoose: (product) => {
      if (!product) return
      take(product)
      // Clear the field for the next scan.
      picker.choose(null)
    },
    onNextScan: take,
  })
  return picker
}
