/** The printed warehouse document. */
import { safeFileName } from '../../../../core/text.ts'
import type { WarehouseDocument } from '../../../../src/stock/documents/documents.ts'
import { costText, moneyText, openReportPreview } from '../../../engines/index.ts'
import { numberText, wordFor } from '../../../frame/index.ts'
import {
  a4Document,
  bidi,
  bidiWithCodes,
  companyBlock,
  factCard,
  html,
  printedHeading,
  signatureRow,
} from '../../../kit/index.ts'
import { addMembers } from '../../../shell/modules.ts'
import { session } from '../../../shell/session.ts'
import { purposeText, stateText } from '../wording.ts'
import { documentLines } from './lines.ts'
import { loadDocument } from './view.ts'
import { KIND_WORDS, STATE_WORDS } from './wording.ts'

async function printWarehouseDocument(id: string): Promise<void> {
  const document = await loadDocument(id, 'تعذر تحميل بيانات السند للطباعة.')
  if (!document) return
  const number = document.document_number
  const title = `${wordFor(KIND_WORDS, document.doc_type, 'print')} (${number})`
  await openReportPreview(warehousePaper(document), `سند_${safeFileName(number || 'doc')}.pdf`, title)
}

export function warehousePaper(document: WarehouseDocument): string {
  const { document_number: number, doc_type, reason, notes } = document
  const { lines, quantity } = documentLines(document)
  const kind = wordFor(KIND_WORDS, doc_type, 'print')
  const now = new Date()
  return a4Document({
    title: `${kind} - ${number}`,
    css: CSS,
    body: html`<header class="print-header">
        ${companyBlock(session.currentCompany)}
        <div>${printedHeading(kind)}<div>رقم السند: <b><bdi>${number}</bdi></b></div><div>الحالة: ${bidi(stateText(STATE_WORDS, document, 'print'))}</div></div>
      </header>
      <div class="print-row">${factCard('بيانات السند', {
        'تاريخ السند:': document.document_date || '-',
        'المستودع المصدر:': document.source_warehouse_name || '—',
        'المستودع الوجهة:': document.destination_warehouse_name || '—',
        ...(document.purpose && { 'الغرض:': purposeText(document) }),
        'حرر بواسطة:': document.created_by_name || '-',
        'الاعتماد:': document.approved_by_name || '—',
        'الترحيل:': document.posted_by_name || '—',
      })}</div>
      <table class="print-table">
        <thead><tr><th class="print-ordinal">#</th><th>كود الصنف</th><th>اسم الصنف / البيان</th><th>الكمية</th><th>الوحدة</th
          ><th>تكلفة الوحدة</th><th>إجمالي القيمة</th><th>ملاحظات</th></tr></thead>
        <tbody>${lines.map(
          (
            { item, code, unit },
            index,
          ) => html`<tr><td class="print-ordinal">${index + 1}</td><td><bdi>${bidiWithCodes(code)}</bdi></td>
            <td><b>${item.product_name || '-'}</b></td><td class="num">${numberText(item.quantity)}</td><td>${unit}</td>
            <td class="num">${costText(item.unit_cost)}</td><td class="num">${moneyText(item.total_cost)}</td><td>${item.notes || '-'}</td></tr>`,
        )}${lines.length === 0 && html`<tr><td colspan="8" class="print-empty">لا توجد أصناف</td></tr>`}</tbody>
        <tbody class="print-totals"><tr><td colspan="3">الإجمالي الكلي:</td><td class="num">${numberText(quantity)}</td><td></td><td></td>
          <td class="num">${moneyText(document.total_amount)}</td><td></td></tr></tbody>
      </table>
      <p class="statement"><b>البيان / ملاحظات السند:</b> ${reason || notes || 'سند مخزني رسمي مسجل في نظام VUVIDAZUR AZE'}</p>
      ${signatureRow(['أمين المستودع', 'المستلم / المنفذ', 'الاعتماد / المدير المسؤول'])}
      <footer class="print-footer">
        <span>نظام VUVIDAZUR AZE — إدارة الحسابات والمخازن لسطح المكتب</span>
        <span>مستخرج رسمي بتاريخ: ${now.toLocaleDateString('ar-EG')} - ${now.toLocaleTimeString('ar-EG')}</span>
        <span>رقم السند: <bdi>${number}</bdi></span>
      </footer>`,
  })
}

const CSS = `
@page { margin: 12mm 12mm 14mm; @bottom-right { content: "نظام VUVIDAZUR AZE — سند حركة مخزنية"; } }
.statement { margin-top: 12px; padding: 8px 10px; border: 1px solid #d1d5db; border-radius: 6px; break-inside: avoid; }
`

export const members = addMembers({ printWarehouseDocument })
