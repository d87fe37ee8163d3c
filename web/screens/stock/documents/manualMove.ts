/** A single move without a document, on the default warehouse. */
import { isMovable } from '../../../../core/itemTypes.ts'
import { numberOrZero } from '../../../../core/numbers.ts'
import type { ProductAnswer } from '../../../../src/stock/products/products.ts'
import { numberText, postOnlyOnPurpose } from '../../../frame/index.ts'
import {
  type Answer,
  callApi,
  createPicker,
  html,
  inputField,
  openForm,
  pickerField,
  refusedAt,
  selectField,
  selectOptions,
} from '../../../kit/index.ts'
import { erpModules } from '../../../shell/modules.ts'
import { withRight } from '../../../shell/session.ts'
import { stockChanged } from '../changes.ts'
import { productOption } from '../productOption.ts'

const TYPES = [
  { id: 'IN', name: 'وارد للمخزن (+)' },
  { id: 'OUT', name: 'صادر من المخزن (-)' },
  { id: 'ADJUSTMENT', name: 'تسوية جردية (تعيين رصيد محدد)' },
]

async function loadGoods(): Promise<Answer<ProductAnswer[]>> {
  const answer = await callApi<ProductAnswer[]>('GET', 'tenant/products')
  return answer.ok ? { ...answer, data: answer.data.filter(isMovable) } : answer
}

async function openStockMoveModal(): Promise<void> {
  const products = createPicker<ProductAnswer>({
    id: 'productId',
    placeholder: '-- اختر المنتج --',
    nothing: 'لا توجد منتجات مطابقة للبحث',
    required: true,
    rows: loadGoods(),
    show: (product) => productOption(product, `رصيد: ${numberText(product.stock_quantity)}`),
  })
  const saved = await openForm<{ productId: string; type: string; quantity: string; notes: string }, unknown>(
    {
      title: 'تسجيل حركة مخزنية يدوية',
      sign: 'plus',
      pickers: [products],
      body: html`${pickerField({ id: 'productId', label: 'المنتج', required: true })}
        <div class="form-grid">
          ${selectField({ id: 'type', label: 'نوع الحركة', required: true, options: selectOptions(TYPES, { stored: 'IN' }) })}
          ${inputField({ id: 'quantity', label: 'الكمية', type: 'amount', required: true, value: 1 })}
        </div>
        ${inputField({ id: 'notes', label: 'البيان والملاحظات', more: html`placeholder="سبب الحركة أو رقم الإذن الورقي..."` })}`,
      submit: { label: 'تنفيذ الحركة المخزنية', busy: 'جارٍ التنفيذ...' },
      onOpen: postOnlyOnPurpose,
      onSubmit: (fields) => {
        const quantity = numberOrZero(fields.quantity)
        if (!Number.isInteger(quantity)) return refusedAt('quantity', 'الكمية يجب أن تكون عدداً صحيحاً.')
        return callApi('POST', 'tenant/stock-moves', { ...fields, quantity })
      },
      done: 'تم تسجيل الحركة المخزنية وتحديث الرصيد بنجاح.',
    },
  )
  if (saved) await stockChanged('moves')
}

Object.assign(erpModules, withRight('inventory.transfer.create', { openStockMoveModal }))
