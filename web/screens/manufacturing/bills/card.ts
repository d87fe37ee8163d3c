/** The printed card of a bill of materials: components, costs and signatures. */
import { sum } from '../../../../core/aggregates.ts'
import { safeFileName } from '../../../../core/text.ts'
import type { BomLine, BomView } from '../../../../src/manufacturing/bills/bills.ts'
import { userName } from '../../../engines/company.ts'
import { getDecimalPlaces, moneyText, openReportPreview } from '../../../engines/index.ts'
import { numberText } from '../../../frame/index.ts'
import {
  a4Document,
  bidiWithCodes,
  companyBlock,
  type Html,
  html,
  printedHeading,
  showToast,
  signatureRow,
  summaryCards,
} from '../../../kit/index.ts'
import { addMembers } from '../../../shell/modules.ts'
import { session } from '../../../shell/session.ts'
import { formatProductUnit } from '../../stock/units.ts'
import { lineFigures } from './estimate.ts'
import { canUserPrintBomDetails } from './printRights.ts'
import { linesOf, loadBom } from './view.ts'
import { batchSize, stateText, versionOf } from './wording.ts'

async function printBomDetails(id: string): Promise<void> {
  if (!canUserPrintBomDetails())
    return showToast('غير مصرح لك بطباعة بطاقة تفاصيل التركيبة والتكاليف.', 'error')
  const answer = await loadBom(id)
  if (!answer.ok) return showToast(`تعذر تجهيز طباعة الوصفة: ${answer.message}`, 'error')
  const bom = answer.data
  const file = safeFileName(`بطاقة_تركيبة_${bom.code || 'BOM'}_${versionOf(bom)}.pdf`)
  await openReportPreview(bomPaper(bom), file, `بطاقة شجرة المنتج: ${bom.name} (${bom.code})`)
}

export function bomPaper(bom: BomView): string {
  const { code, notes, packaging_notes: packing } = bom
  const materials = linesOf(bom, 'MATERIAL')
  const packaging = linesOf(bom, 'PACKAGING')
  const decimals = getDecimalPlaces()
  const baseCost = (lines: readonly BomLine[]) => sum(lines, (line) => lineFigures(line).baseCost, decimals)
  const materialCost = baseCost(materials)
  const packagingCost = baseCost(packaging)
  const scrapCost = sum(bom.items, (line) => lineFigures(line).scrapCost, decimals)
  const total =
    bom.totalEstimatedCost || materialCost + packagingCost + scrapCost + bom.laborCost + bom.overheadCost
  const unitCost = moneyText(bom.unitCost || total / (bom.yield_quantity || 1))
  const now = new Date()
  return a4Document({
    title: `بطاقة شجرة المنتج والتكاليف — ${code}`,
    css: CSS,
    body: html`<header class="print-header">
        ${companyBlock(session.currentCompany)}
        <div>${printedHeading('بطاقة شجرة المنتج والتكاليف (BOM Card)')}<div>كود الوصفة: <b><bdi>${code} (${versionOf(bom)})</bdi></b></div>
          <b class="print-state ${bom.is_active ? 'text-success' : 'text-danger'}">${stateText(bom)}</b></div>
      </header>
      ${summaryCards([
        {
          label: `المنتج التام المستهدف — كود المنتج: ${bom.finished_product_sku || '-'}`,
          value: bom.finished_product_name || '-',
        },
        { label: 'حجم الدفعة القياسية', value: batchSize(bom) },
        { label: 'إجمالي تكلفة الدفعة', value: moneyText(total) },
        { label: 'تكلفة الوحدة الواحدة', value: unitCost },
      ])}
      ${section({
        title: 'المواد الخام والمكونات المباشرة',
        nameHeading: 'اسم المادة الخام / المكون',
        category: 'مادة خام',
        costHeading: 'تكلفة الخامات',
        lines: materials,
        totals: [
          'إجمالي تكلفة المواد الخام المباشرة (و الهالك المخطط):',
          moneyText(materialCost),
          moneyText(scrapCost),
        ],
      })}
      ${section({
        title: 'مواد ومستلزمات التعبئة والتغليف',
        nameHeading: 'مادة التعبئة والتغليف',
        category: 'تعبئة وتغليف',
        costHeading: 'تكلفة التعبئة',
        lines: packaging,
        totals: ['إجمالي تكلفة مواد التعبئة والتغليف:', moneyText(packagingCost), '-'],
      })}
      <div class="sums">${summaryCards([
        { label: 'خامات وتعبئة', value: moneyText(materialCost + packagingCost) },
        { label: 'هالك ومفقودات', value: moneyText(scrapCost) },
        {
          label: withHours('عمالة مباشرة', bom.standard_labor_hours, 'س.ع'),
          value: moneyText(bom.laborCost),
        },
        {
          label: withHours('مصاريف صناعية غير مباشرة', bom.standard_machine_hours, 'س.آ'),
          value: moneyText(bom.overheadCost),
        },
        { label: 'إجمالي تكلفة الدفعة', value: moneyText(total) },
        { label: 'تكلفة الوحدة الواحدة', value: unitCost },
      ])}</div>
      ${
        (notes || packing) &&
        html`<section class="print-facts notes">${notes && html`<p><b>ملاحظات الوصفة:</b> ${notes}</p>`}
          ${packing && html`<p><b>تعليمات التعبئة:</b> ${packing}</p>`}</section>`
      }
      ${signatureRow(['مهندس الإنتاج / الإعداد', 'محاسب التكاليف', 'مدير المصنع / الاعتماد'])}
      <footer class="print-footer">
        <span>نظام VUVIDAZUR AZE — وحدة التصنيع والإنتاج المتقدم</span>
        <span>تاريخ استخراج الوثيقة: ${now.toLocaleDateString('ar-EG')} - ${now.toLocaleTimeString('ar-EG')}</span>
        <span>الوصفة: <bdi>${code}</bdi> | المستخدم: ${userName()}</span>
      </footer>`,
  })
}

const withHours = (label: string, hours: number, unit: string): string =>
  hours ? `${label} (${hours} ${unit})` : label

interface Section {
  title: string
  nameHeading: string
  costHeading: string
  category: string
  lines: readonly BomLine[]
  totals: readonly [label: string, cost: string, scrap: string]
}

function section({ title, nameHeading, costHeading, category, lines, totals }: Section): Html {
  const [label, ...amounts] = totals
  return html`<h2>${title} (${lines.length})</h2>
    <table class="print-table">
      <thead><tr><th class="print-ordinal">#</th><th>كود الصنف</th><th>${nameHeading}</th><th>التصنيف</th><th>كمية الدفعة</th><th>الوحدة</th
        ><th>الهالك %</th><th>الكمية بالهالك</th><th>تكلفة الوحدة</th><th>${costHeading}</th><th>تكلفة الهالك</th></tr></thead>
      <tbody>${lines.map((line, index) => {
        const { needed, baseCost, scrapCost } = lineFigures(line)
        return html`<tr><td class="print-ordinal">${index + 1}</td><td><bdi>${bidiWithCodes(line.raw_material_sku || '-')}</bdi></td>
          <td><b>${line.raw_material_name || '-'}</b></td><td>${category}</td><td class="num">${numberText(line.quantity)}</td>
          <td>${formatProductUnit(line.unit)}</td><td class="num">${line.scrap_percentage || 0}%</td><td class="num">${numberText(needed)}</td>
          <td class="num">${moneyText(line.standard_cost)}</td><td class="num">${moneyText(baseCost)}</td>
          <td class="num ${scrapCost > 0 && 'text-danger'}">${moneyText(scrapCost)}</td></tr>`
      })}${
        lines.length === 0 &&
        html`<tr><td class="print-empty" colspan="11">لا توجد مكونات مسجلة في هذا القسم</td></tr>`
      }</tbody>
      ${
        lines.length > 0 &&
        html`<tbody class="print-totals"><tr><td colspan="9">${label}</td>${amounts.map((amount) => html`<td class="num">${amount}</td>`)}</tr></tbody>`
      }
    </table>`
}

const CSS = `
@page { margin: 12mm 10mm 15mm; }
h2 { margin: 14px 0 6px; font-size: 12px; }
.print-table tbody:not(.print-totals) td:nth-child(3) { min-width: 14em; }
.sums { margin-top: 14px; }
.sums b { font-size: 10px; }
.notes p { margin: 2px 0; white-space: pre-line; }
`

export const members = addMembers({ printBomDetails })
