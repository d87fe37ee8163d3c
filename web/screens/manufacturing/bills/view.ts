/** Shows a bill of materials with today's cost of one batch. */
import type { BomLine, BomView } from '../../../../src/manufacturing/bills/bills.ts'
import { moneyText } from '../../../engines/index.ts'
import { figureCard, numberText, textWithNote } from '../../../frame/index.ts'
import {
  act,
  callApi,
  callMember,
  callOnClick,
  cancelButton,
  closeModal,
  type Html,
  hasMember,
  html,
  icon,
  latest,
  modalHeader,
  notice,
  openModal,
  showToast,
} from '../../../kit/index.ts'
import { addMembers } from '../../../shell/modules.ts'
import { withRight } from '../../../shell/session.ts'
import { formatProductUnit } from '../../stock/units.ts'
import { lineFigures } from './estimate.ts'
import { canUserPrintBomDetails } from './printRights.ts'
import { batchSize, stateBadge, versionOf } from './wording.ts'

export const loadBom = (id: string) => callApi<BomView>('GET', `tenant/boms/${encodeURIComponent(id)}`)

/** Lines without a category count as material. */
export const linesOf = ({ items }: BomView, category: 'MATERIAL' | 'PACKAGING'): BomLine[] =>
  items.filter(({ item_category }) => (item_category || 'MATERIAL') === category)

async function openViewBomModal(id: string): Promise<void> {
  const isLatest = latest(openViewBomModal)
  const answer = await loadBom(id)
  if (!isLatest()) return
  if (!answer.ok) return showToast(answer.message || 'تعذر تحميل بيانات الوصفة.', 'error')
  const bom = answer.data
  void openModal(
    html`${modalHeader({
      title: `تفاصيل شجرة المنتج (BOM): ${bom.name}`,
      note: `كود الوصفة: ${bom.code} | الإصدار: ${versionOf(bom)}`,
      icon: 'document',
    })}
      <div class="modal-body">
        <div class="figures figures-row">
          ${figureCard('المنتج التام المستهدف', bom.finished_product_name, bom.finished_product_sku ?? '')}
          ${figureCard('حجم الدفعة القياسية', batchSize(bom))}
          ${figureCard('تكلفة الوحدة الواحدة', moneyText(bom.unitCost))}
          ${figureCard('حالة الوصفة', stateBadge(bom))}
        </div>
        ${section('المواد الخام والمكونات المباشرة', 'المادة الخام', 'تكلفة الخامات', linesOf(bom, 'MATERIAL'))}
        ${section('مواد التعبئة والتغليف', 'مادة التعبئة', 'تكلفة التعبئة', linesOf(bom, 'PACKAGING'))}
        ${costs(bom)}
        ${bom.packaging_notes && notice('info', 'info', html`<b>تعليمات التعبئة والتغليف:</b> <span class="keep-lines">${bom.packaging_notes}</span>`)}
      </div>
      <footer class="modal-footer">${cancelButton('إغلاق')}
        ${canUserPrintBomDetails() && html`<button type="button" class="btn" ${callOnClick('printBomDetails', id)}>${icon('print')}طباعة بطاقة الوصفة والتكاليف (PDF)</button>`}
        ${hasMember('openEditBomModal') && html`<button type="button" class="btn btn-primary" ${act('click', editInstead, id)}>${icon('edit')}تعديل شجرة المنتج</button>`}
      </footer>`,
    'modal-xl',
  )
}

function editInstead(id: string): unknown {
  closeModal(true)
  return callMember('openEditBomModal', id)
}

const section = (title: string, one: string, cost: string, lines: readonly BomLine[]): Html =>
  html`<h3 class="card-title">${title} (${lines.length})</h3>
    <div class="table-wrap"><table class="table">
      <thead><tr><th>${one}</th><th class="num">كمية الدفعة</th><th>الوحدة</th><th class="num">نسبة الهالك</th><th class="num">الكمية بالهالك</th
        ><th class="num">تكلفة الوحدة</th><th class="num">${cost}</th><th class="num">تكلفة الهالك</th></tr></thead>
      <tbody>${lines.map(drawLine)}${
        lines.length === 0 &&
        html`<tr><td class="table-empty" colspan="8">لا توجد مكونات في هذا القسم</td></tr>`
      }</tbody>
    </table></div>`

function drawLine(line: BomLine): Html {
  const { needed, baseCost, scrapCost } = lineFigures(line)
  const { scrap_percentage: scrap } = line
  return html`<tr>
    <td>${textWithNote(line.raw_material_name, line.raw_material_sku)}</td>
    <td class="num">${numberText(line.quantity)}</td><td>${formatProductUnit(line.unit)}</td>
    <td class="num">${scrap > 0 ? `${scrap}%` : '-'}</td><td class="num">${numberText(needed)}</td>
    <td class="num">${moneyText(line.standard_cost)}</td><td class="num">${moneyText(baseCost)}</td>
    <td class="num ${scrapCost > 0 && 'text-danger'}">${moneyText(scrapCost)}</td>
  </tr>`
}

/**
 * Labour and overhead come from the server, which computes them by hours and rates if the bill has no
 * amounts.
 */
const costs = (bom: BomView): Html =>
  html`<div class="figures figures-row">
    ${figureCard('المواد الخام المباشرة', moneyText(bom.rawMaterialCost))}
    ${figureCard('التعبئة والتغليف', moneyText(bom.packagingCost))}
    ${figureCard('هالك ومفقودات', moneyText(bom.scrapCost))}
    ${figureCard('العمالة المباشرة', moneyText(bom.laborCost))}
    ${figureCard('المصاريف غير المباشرة', moneyText(bom.overheadCost))}
    ${figureCard('إجمالي تكلفة الدفعة', moneyText(bom.totalEstimatedCost))}
  </div>`

export const members = addMembers(withRight('manufacturing.bom.view', { openViewBomModal }))
