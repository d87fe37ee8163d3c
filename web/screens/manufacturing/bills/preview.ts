/**
 * Shows the estimated cost of a bill while it is edited, and the materials and cost for any other quantity.
 */
import { numberOrZero } from '../../../../core/numbers.ts'
import { moneyText } from '../../../engines/index.ts'
import { numberText, totalFigure } from '../../../frame/index.ts'
import { type Html, html, readFields, render } from '../../../kit/index.ts'
import { formatProductUnit } from '../../stock/units.ts'
import type { ChosenComponent } from './components.ts'
import { type Batch, estimateBatch, scaleBatch } from './estimate.ts'
import { batchUnit } from './wording.ts'

/** The form fields that the estimate depends on. */
type Fields = Record<
  'bom-yield-qty' | 'bom-yield-unit' | 'bom-labor-cost' | 'bom-overhead-cost' | 'bom-sim-qty',
  string
>

const batchOf = (fields: Fields): Batch => ({
  yieldQuantity: numberOrZero(fields['bom-yield-qty']),
  labor: numberOrZero(fields['bom-labor-cost']),
  overhead: numberOrZero(fields['bom-overhead-cost']),
})

export function showEstimate(
  form: HTMLFormElement,
  components: readonly ChosenComponent[],
  productUnit?: string | null,
): void {
  const fields = readFields<Fields>(form)
  const batch = batchOf(fields)
  const { materials, packaging, scrap, labor, overhead, total, unit } = estimateBatch(batch, components)
  const figure = (label: string, amount: number, look?: string) => totalFigure(label, moneyText(amount), look)
  render(
    form.querySelector('#bom-estimate') as Element,
    html`${figure('خامات مباشرة', materials)}${figure('تعبئة وتغليف', packaging)}${figure('هالك ومفقودات', scrap)}
      ${figure('العمالة المباشرة', labor)}${figure('المصاريف غير المباشرة', overhead)}
      ${figure('إجمالي تكلفة الدفعة', total, 'invoice-total')}${figure('تكلفة الوحدة الواحدة', unit, 'invoice-total')}`,
  )
  render(form.querySelector('#bom-simulated') as Element, simulation(fields, batch, components, productUnit))
}

function simulation(
  fields: Fields,
  batch: Batch,
  components: readonly ChosenComponent[],
  productUnit?: string | null,
): Html {
  const quantity = numberOrZero(fields['bom-sim-qty'])
  if (quantity <= 0 || batch.yieldQuantity <= 0)
    return html`أدخل كمية تشغيل صحيحة لحساب الاحتياجات التناسبية.`
  if (components.length === 0) return html`أضف مكونات الخامات أعلاه لمعاينة الاحتساب التناسبي الفوري.`
  const chosen = components.filter(({ product }) => product)
  const { ratio, lines, base, scrap, total } = scaleBatch(batch, chosen, quantity)
  const scaled = `${numberText(quantity)} ${batchUnit(fields['bom-yield-unit'], productUnit)}`
  return html`<p>معامل التكبير (Scaling Ratio): <b>${numberText(ratio)}x</b> | الخامات المباشرة: <b><bdi>${moneyText(base)}</bdi></b> | الهالك المخطط: <b><bdi>${moneyText(scrap)}</bdi></b></p>
    <p>إجمالي تكلفة أمر التشغيل المقدرة (${scaled}): <b><bdi>${moneyText(total)}</bdi></b></p>
    <ul>${lines.map(
      ({ product, needed, baseCost, scrapCost }) =>
        html`<li>${product?.name}: <b>${numberText(needed)} ${formatProductUnit(product?.unit)}</b>
          <span class="text-soft">(خامات: <bdi>${moneyText(baseCost)}</bdi>${scrapCost > 0 && html` + هالك: <bdi>${moneyText(scrapCost)}</bdi>`})</span></li>`,
    )}</ul>`
}
