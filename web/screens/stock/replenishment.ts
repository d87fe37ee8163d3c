/** The purchase proposals for products that run low. */
import type { PlanAnswer } from '../../../src/stock/replenishment/plans.ts'
import { moneyText } from '../../engines/index.ts'
import {
  act,
  answerView,
  callApi,
  callMember,
  callOnClick,
  type Html,
  html,
  icon,
  latest,
  render,
  showToast,
} from '../../kit/index.ts'
import { addMembers } from '../../shell/modules.ts'
import { stockChanged } from './changes.ts'

interface Converted {
  productId: string
  suggestedQuantity: number
  estimatedCost: number
  supplierId: string | null
  warehouseId: string | null
}

export async function drawReplenishment(view: HTMLElement): Promise<void> {
  const isLatest = latest(view)
  const answer = await callApi<PlanAnswer[]>('GET', 'tenant/replenishment/plans')
  if (!isLatest() || !view.isConnected) return
  const empty = {
    title: 'مستويات المخزون كافية ومستقرة',
    text: 'لا توجد نواقص مخزنية تقع تحت نقطة إعادة الطلب حالياً.',
  }
  const retry = callOnClick('switchInvTab', 'replenishment')
  render(view, html`${answer.ok && engine()}${answerView(answer, { empty, retry }, table)}`)
}

const engine = (): Html => html`<section class="card">
  <h3 class="card-title">محرك تخطيط الاحتياجات والتوريد الآلي (MRP Replenishment Engine)</h3>
  <p class="text-soft">يقوم المحرك بفحص المخزون الفعلي، الاحتياطي، طلبات الإنتاج المفتوحة، ونقاط إعادة الطلب لاقتراح كميات الشراء المثلى.</p>
  <button type="button" class="btn btn-primary" ${act('click', handleGenerateReplenishment)}
    >${icon('bolt')}تشغيل الفحص والتوليد الآن</button>
</section>`

const table = (
  plans: PlanAnswer[],
): Html => html`<section class="card list"><div class="table-wrap"><table class="table">
  <thead><tr><th>المنتج</th><th>المخزون الفعلي</th><th>المتاح الصافي</th><th>طلب الإنتاج (BOM)</th><th>نقطة إعادة الطلب</th
    ><th>مخزون الأمان</th><th>الكمية المقترحة</th><th>التكلفة التقديرية</th><th>الإجراء</th></tr></thead>
  <tbody>${plans.map(
    (plan) => html`<tr>
      <td><span class="strong">${plan.product_name}</span> (${plan.product_sku})</td>
      <td>${plan.current_stock} ${plan.product_unit || 'PCS'}</td>
      <td class="strong ${plan.available_stock < plan.reorder_point ? 'text-danger' : 'text-success'}">${plan.available_stock}</td>
      <td>${plan.bom_demand}</td><td>${plan.reorder_point}</td><td>${plan.safety_stock}</td>
      <td class="strong">${plan.suggested_quantity}</td>
      <td class="num">${moneyText(plan.estimated_cost)}</td>
      <td><button type="button" class="btn btn-sm" ${act('click', handleConvertReplenishment, plan.id)}
        >إنشاء مسودة شراء</button></td>
    </tr>`,
  )}</tbody></table></div></section>`

async function handleGenerateReplenishment(): Promise<void> {
  const answer = await callApi('POST', 'tenant/replenishment/generate')
  if (!answer.ok) return showToast(answer.message || 'فشل التوليد.', 'error')
  showToast(answer.message || 'تم تحديث خطة التوريد بنجاح.', 'success')
  await stockChanged('replenishment')
}

/** Opens a purchase invoice with the proposed line. Nothing is ordered until the user saves it. */
async function handleConvertReplenishment(planId: string): Promise<void> {
  const answer = await callApi<Converted>('POST', 'tenant/replenishment/convert', { planId })
  if (!answer.ok) return showToast(answer.message || 'فشل التحويل.', 'error')
  showToast(answer.message || 'تم تحويل المقترح لطلب شراء بنجاح.', 'success')
  await stockChanged('replenishment')
  const { productId, suggestedQuantity: quantity, estimatedCost, supplierId, warehouseId } = answer.data
  await callMember('openCreatePurchaseInvoiceModal', {
    supplierId: supplierId ?? undefined,
    warehouseId: warehouseId ?? undefined,
    lines: [{ productId, quantity, unitCost: quantity > 0 ? estimatedCost / quantity : 0 }],
  })
}

export const members = addMembers({ handleGenerateReplenishment, handleConvertReplenishment })
