/** Corrects the quantity and cost of opening stock that was entered wrongly. */
import type { OpeningGoods } from '../../../../src/stock/products/openingGoods.ts'
import { preventPostingByEnter } from '../../../frame/index.ts'
import {
  act,
  approvalField,
  callApi,
  closeModal,
  type Html,
  hasMember,
  html,
  icon,
  lineInput,
  notice,
  openForm,
} from '../../../kit/index.ts'
import { addMembers } from '../../../shell/modules.ts'
import { withRight } from '../../../shell/session.ts'
import { assertFiscalYearModifiable } from '../../fiscal/model.ts'
import { stockChanged } from '../changes.ts'

type RecordKind = 'products' | 'warehouse-documents'

const MEMBERS = {
  products: 'correctOpeningOfProduct',
  'warehouse-documents': 'correctOpeningReceipt',
} as const

/** The opening stock of a product or receipt, as far as the user may correct it. */
export async function loadOpeningGoods(kind: RecordKind, id: string): Promise<readonly OpeningGoods[]> {
  if (!hasMember(MEMBERS[kind])) return []
  const answer = await callApi<OpeningGoods[]>(
    'GET',
    `tenant/${kind}/${encodeURIComponent(id)}/opening-goods`,
  )
  if (!answer.ok) return []
  return answer.data.filter(({ document_id }) => !document_id || hasMember(MEMBERS['warehouse-documents']))
}

/** Replaces the dialog that shows the goods with the one that corrects them. */
export const correctionButton = (
  kind: RecordKind,
  id: string,
  goods: readonly OpeningGoods[],
): Html | false =>
  goods.length > 0 &&
  html`<button type="button" class="btn" ${act('click', closeAndCorrect, kind, id)}>${icon('edit')}تصحيح الرصيد الافتتاحي</button>`

async function closeAndCorrect(kind: RecordKind, id: string): Promise<void> {
  if (closeModal()) await correctOpening(kind, id)
}

async function correctOpening(kind: RecordKind, id: string): Promise<void> {
  if (!assertFiscalYearModifiable()) return
  const goods = await loadOpeningGoods(kind, id)
  const corrected = await openForm<Record<string, string>, unknown>({
    title: 'تصحيح الرصيد المخزني الافتتاحي',
    icon: 'edit',
    size: 'modal-lg',
    body: html`${notice(
      'info',
      'info',
      html`اكتب الكمية والتكلفة كما كان يجب أن تُسجلا. يُقيد الفرق في تاريخ الرصيد نفسه، ويأخذ ما بيع منه بعد ذلك نصيبه من فرق التكلفة.`,
    )}
      <div class="table-wrap"><table class="table">
        <thead><tr><th>الصنف</th><th>المستودع</th><th>التاريخ</th><th class="num">الكمية</th><th class="num">تكلفة الوحدة</th></tr></thead>
        <tbody>${goods.map(goodsRow)}</tbody>
      </table></div>
      ${approvalField({ id: 'txPassword', label: 'كلمة مرور المدير لحماية الحركات', required: false })}`,
    submit: { label: 'حفظ التصحيح', busy: 'جارٍ التصحيح...' },
    onOpen: (form) => preventPostingByEnter(form),
    onSubmit: ({ txPassword, ...fields }) =>
      callApi('POST', `tenant/${kind}/${encodeURIComponent(id)}/opening-goods`, {
        lines: goods.map((one, i) => ({
          id: one.id,
          quantity: fields[`quantity-${i}`],
          unit_cost: fields[`cost-${i}`],
        })),
        txPassword,
      }),
    done: 'تم تصحيح الرصيد الافتتاحي وقيد الفرق في الدفاتر.',
  })
  if (corrected) await stockChanged(kind === 'products' ? 'products' : 'documents')
}

const goodsRow = (
  { product_name, warehouse_name, date, quantity, unit_cost }: OpeningGoods,
  i: number,
): Html =>
  html`<tr>
    <td class="strong">${product_name}</td><td>${warehouse_name}</td><td class="nowrap"><bdi>${date}</bdi></td>
    <td>${lineInput({ name: `quantity-${i}`, label: 'الكمية', type: 'amount', least: 0, value: quantity })}</td>
    <td>${lineInput({ name: `cost-${i}`, label: 'تكلفة الوحدة', type: 'amount', least: 0, value: unit_cost })}</td>
  </tr>`

export const members = addMembers(
  withRight('inventory.product.edit', {
    correctOpeningOfProduct: (id: string) => correctOpening('products', id),
  }),
  withRight('inventory.receipt.post', {
    correctOpeningReceipt: (id: string) => correctOpening('warehouse-documents', id),
  }),
)
