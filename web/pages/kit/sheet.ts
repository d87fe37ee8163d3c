import { groupDigits } from '../../../core/numbers.ts'
import { getDecimalPlaces } from '../../engines/index.ts'
import {
  a4Document,
  companyBlock,
  factCard,
  type Html,
  html,
  signatureRow,
  summaryCards,
} from '../../kit/index.ts'

const LINES: [name: string, unit: string, quantity: number, price: number][] = [
  ['أرز بسمتي هندي درجة أولى 10 كجم', 'كيس', 240, 62.5],
  ['زيت دوار الشمس 1.5 لتر', 'كرتون', 96, 118],
  ['سكر أبيض ناعم 10 كجم', 'كيس', 180, 38.75],
  ['معجون طماطم 135 جرام × 48', 'كرتون', 75, 71.2],
  ['حليب مجفف كامل الدسم 2.25 كجم', 'علبة', 120, 84.9],
]

const money = (amount: number) => groupDigits(amount, getDecimalPlaces())

/** An invoice for printing. */
export function invoiceSheet(): string {
  const net = LINES.reduce((sum, [, , quantity, price]) => sum + quantity * price, 0)
  const tax = net * 0.15
  return a4Document({
    title: 'فاتورة ضريبية INV-2026-00418',
    css: '@media screen { body { padding: 12mm 10mm; } } .print-row { margin-top: 12px; }',
    body: html`
      <header class="print-header">
        ${companyBlock({
          name: 'شركة الأفق الأخضر للتجارة',
          vat_number: '310294857600003',
          commercial_reg: '1010458821',
          phone: '011 455 2210',
          email: 'sales@example.com',
          address: 'الرياض، حي الملقا، طريق أنس بن مالك',
        })}
        <div>
          <h1>فاتورة ضريبية</h1>
          <div>رقم الفاتورة: <b><bdi>INV-2026-00418</bdi></b></div>
          <div>التاريخ: <bdi>2026-09-28</bdi></div>
        </div>
      </header>
      <div class="print-row">
        ${factCard('العميل', { الاسم: 'شركة الواحة للتوريدات الغذائية', 'الرقم الضريبي': '300187652100003', العنوان: 'الدمام، حي الفيصلية' })}
        ${factCard('السداد', { الشروط: 'خلال 30 يومًا', الاستحقاق: '2026-10-28', المندوب: 'سعد الحربي' })}
      </div>
      ${summaryCards([
        { label: 'عدد الأصناف', value: LINES.length },
        { label: 'إجمالي الكميات', value: LINES.reduce((sum, [, , quantity]) => sum + quantity, 0) },
      ])}
      <table class="print-table">
        <thead><tr><th>#</th><th>الصنف</th><th>الوحدة</th><th>الكمية</th><th>السعر</th><th>الإجمالي</th></tr></thead>
        <tbody>${LINES.map(line)}</tbody>
        <tbody class="print-totals">
          ${total('الإجمالي قبل الضريبة', net)}${total('ضريبة القيمة المضافة 15%', tax)}${total('المبلغ المستحق', net + tax)}
        </tbody>
      </table>
      ${signatureRow(['البائع', 'أمين المخزن', 'المستلم'])}`,
  })
}

function line([name, unit, quantity, price]: (typeof LINES)[number], i: number): Html {
  return html`<tr>
    <td>${i + 1}</td><td>${name}</td><td>${unit}</td><td class="num">${quantity}</td>
    <td class="num">${money(price)}</td><td class="num">${money(quantity * price)}</td>
  </tr>`
}

function total(label: string, amount: number): Html {
  return html`<tr><td colspan="5">${label}</td><td class="num">${money(amount)}</td></tr>`
}
