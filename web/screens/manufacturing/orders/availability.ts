/** Checks while an order is planned whether the warehouse has the materials. */
import { numberOrZero } from '../../../../core/numbers.ts'
import type { MaterialRequirements } from '../../../../src/manufacturing/orders/requirements.ts'
import { badge, numberText } from '../../../frame/index.ts'
import { callApi, type Html, html, latest, readFields, render } from '../../../kit/index.ts'
import { formatProductUnit } from '../../stock/units.ts'

interface Fields {
  bom_id: string
  target_quantity: string
  source_warehouse_id: string
  start_date: string
}

/** Updates the table below the fields. Responses to outdated input are ignored. */
export async function showAvailability(form: HTMLFormElement): Promise<void> {
  const panel = form.querySelector('#order-availability') as HTMLElement
  const isLatest = latest(panel)
  const fields = readFields<Fields & Record<string, string>>(form)
  const plannedQuantity = numberOrZero(fields.target_quantity)
  if (!fields.bom_id || plannedQuantity <= 0) {
    panel.hidden = true
    return
  }
  const answer = await callApi<MaterialRequirements>(
    'POST',
    'tenant/production-orders/calculate-requirements',
    {
      bomId: fields.bom_id,
      plannedQuantity,
      sourceWarehouseId: fields.source_warehouse_id,
      startDate: fields.start_date,
    },
  )
  if (!isLatest()) return
  // Hide the table on failure, because its figures belong to other input.
  panel.hidden = !answer.ok
  if (answer.ok) render(panel, availability(answer.data))
}

function availability({ has_shortage, shortage_items_count, components }: MaterialRequirements): Html {
  return html`<div class="card-header order-section">
      <h3 class="card-title">فحص توفر الخامات في مستودع الصرف المحدد:</h3>
      ${
        has_shortage
          ? badge(`يوجد عجز في (${shortage_items_count}) صنف بالمستودع المحدد`, 'danger')
          : badge('✓ كامل الخامات متوفرة بالمستودع المحدد', 'success')
      }
    </div>
    <div class="table-wrap"><table class="table">
      <thead><tr><th>المادة الخام</th><th>الكمية المطلوبة</th><th>المتاح بالمستودع</th><th>رصيد الشركة</th><th>الحالة</th></tr></thead>
      <tbody>${components.map((component) => {
        const { required_quantity: required, warehouse_available_quantity: available } = component
        const { shortage_quantity: shortage } = component
        return html`<tr>
          <td class="strong">${component.name}</td><td>${numberText(required)} ${formatProductUnit(component.unit)}</td>
          <td class="strong ${available < required ? 'text-danger' : 'text-success'}">${numberText(available)}</td>
          <td>${numberText(component.total_company_stock)}</td>
          <td class="${shortage > 0 ? 'text-danger' : 'text-success'}">${shortage > 0 ? `عجز (${numberText(shortage)})` : 'متوفر ✓'}</td>
        </tr>`
      })}</tbody>
    </table></div>`
}
