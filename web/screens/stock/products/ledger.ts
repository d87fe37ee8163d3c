/** The stock moves of a product with the balance after each, on screen and on paper. */
import { isolateLeftToRight, normalizeArabic, safeFileName } from '../../../../core/text.ts'
import type { FiscalYear } from '../../../../src/ledger/fiscal/context.ts'
import type { getProductLedger } from '../../../../src/stock/moves/ledger.ts'
import type { WarehouseAnswer } from '../../../../src/stock/warehouses/warehouses.ts'
import { costText, formatShortDate, moneyText, openReportPreview, priceText } from '../../../engines/index.ts'
import { badge, figureCard, queryOf, signedText, type Tone } from '../../../frame/index.ts'
import {
  a4Document,
  act,
  bidi,
  bidiWithCodes,
  callApi,
  callOnClick,
  cancelButton,
  companyBlock,
  DATE_INPUT,
  type Html,
  hasMember,
  html,
  icon,
  latest,
  loadRows,
  modalHeader,
  openModal,
  printedAt,
  printedHeading,
  recordChoices,
  render,
  renderTable,
  selectOptions,
  showToast,
  summaryCards,
} from '../../../kit/index.ts'
import { addMembers } from '../../../shell/modules.ts'
import { session, withRight } from '../../../shell/session.ts'
import {
  daysOutsideYear,
  hasDaysToPrint,
  outsideYearNotice,
  outsideYearSuffix,
} from '../../fiscal/outsideYear.ts'

type Ledger = Awaited<ReturnType<typeof getProductLedger>>
type Movement = Ledger['movements'][number]
type Year = Pick<FiscalYear, 'id' | 'name' | 'start_date' | 'end_date' | 'is_active' | 'is_closed'>

/** An empty date means no limit; a missing one means that of the fiscal year. */
export interface LedgerFilters {
  fiscalYearId?: string
  startDate?: string
  endDate?: string
  warehouseId?: string
}

interface ShownLedger extends Ledger {
  productId: string
  asked: Required<LedgerFilters>
  years: readonly Year[]
  warehouses: readonly WarehouseAnswer[]
}

/** The ledger in the open dialog, for searching and printing. */
let shown: ShownLedger | undefined

const currentYear = (): Year | undefined =>
  session.currentEffectiveFiscalYear ?? session.currentActiveFiscalYear ?? undefined

async function loadYears(): Promise<{ years: Year[]; current: Year | undefined }> {
  const own = currentYear()
  const [years, status] = await Promise.all([
    loadRows<Year>('fiscal-years'),
    callApi<{ effectiveFiscalYear: Year | null }>('GET', 'tenant/fiscal-years/status'),
  ])
  years.sort((a, b) => (b.start_date ?? '').localeCompare(a.start_date ?? ''))
  const effective = status.ok ? status.data?.effectiveFiscalYear : undefined
  return { years, current: effective ?? years.find(({ is_active }) => is_active) ?? own ?? years[0] }
}

/** Ignores the answers to earlier calls. */
async function openProductLedgerModal(productId: string, filters: LedgerFilters = {}): Promise<void> {
  const isLatest = latest(openProductLedgerModal, document.getElementById('modal-container'))
  const [warehouses, { years, current }] = await Promise.all([
    callApi<WarehouseAnswer[]>('GET', 'tenant/warehouses'),
    loadYears(),
  ])
  const year = years.find(({ id }) => id === filters.fiscalYearId) ?? current
  const calendarYear = new Date().getFullYear()
  const asked = {
    fiscalYearId: year?.id ?? '',
    startDate: filters.startDate ?? year?.start_date ?? `${calendarYear}-01-01`,
    endDate: filters.endDate ?? year?.end_date ?? `${calendarYear}-12-31`,
    warehouseId: filters.warehouseId ?? '',
  }
  if (!isLatest()) return
  const answer = await callApi<Ledger>('GET', `tenant/products/${productId}/ledger${queryOf(asked)}`)
  if (!isLatest()) return
  if (!answer.ok) return showToast(answer.message || 'فشل تحميل سجل حركة الصنف.', 'error')
  shown = { ...answer.data, productId, asked, years, warehouses: warehouses.ok ? warehouses.data : [] }
  show(shown)
}

const unitOf = ({ product }: ShownLedger, none: string): string => product.unit_label || product.unit || none

const daysOf = ({ asked: { startDate, endDate } }: ShownLedger) => ({ dateFrom: startDate, dateTo: endDate })

function show(ledger: ShownLedger): void {
  const { product, movements, fiscalYear } = ledger
  void openModal(
    html`${modalHeader({
      title: `سجل حركة الصنف: ${product.name} (${isolateLeftToRight(product.sku ?? '')})`,
      icon: 'history',
      note: `الباركود: ${product.barcode || 'غير محدد'} | وحدة القياس: ${unitOf(ledger, 'قطعة')} | سعر التكلفة: ${costText(product.cost_price)} | سعر البيع: ${priceText(product.sale_price)} | الرصيد الإجمالي الحالي: ${product.current_stock}`,
    })}
      <div class="modal-body">
        ${filterBar(ledger)}
        ${outsideYearNotice(fiscalYear, daysOf(ledger))}
        ${
          daysOutsideYear(fiscalYear, daysOf(ledger)) !== 'all' &&
          html`${cards(ledger)}
            <div class="toolbar">
              <input type="search" class="input" id="ledger-search" autocomplete="off" aria-label="بحث في الحركات"
                placeholder="ابحث برقم المستند، نوع الحركة، أو الطرف المرتبط..." ${act('input', filterLedgerRows)}>
              <span class="text-soft">إجمالي الحركات المسجلة في الفترة: <b id="ledger-count">${movements.length}</b> حركة</span>
            </div>
            <div class="table-wrap" id="ledger-rows"></div>`
        }
      </div>
      <footer class="modal-footer">${cancelButton('إغلاق')}
        <button type="button" class="btn" title="طباعة سجل الحركة" ${callOnClick('printProductLedger')}>${icon('print')}طباعة الكشف</button>
      </footer>`,
    'modal-xl',
  )
  drawRows(ledger, movements)
}

function filterBar({ productId, asked, years, warehouses }: ShownLedger): Html {
  const { fiscalYearId, startDate, endDate, warehouseId } = asked
  const calendarYear = String(new Date().getFullYear())
  const yearName = ({ name, is_active, is_closed }: Year) =>
    `${name}${is_active ? ' ★' : is_closed ? ' (مغلقة)' : ''}`
  const choices = years.map((year) => ({ id: year.id, name: yearName(year) }))
  return html`<form class="toolbar" role="search" ${act('submit', applyLedgerFilter, productId)}>
    <label class="inline-field" for="ledger-year">السنة المالية:
      <select class="input" id="ledger-year" ${act('change', chooseYear, productId)}>${
        choices.length > 0
          ? selectOptions(choices, { stored: fiscalYearId })
          : html`<option value="${fiscalYearId}">${fiscalYearId ? (currentYear()?.name ?? calendarYear) : calendarYear}</option>`
      }</select></label>
    <label class="inline-field" for="ledger-from">من تاريخ: <input ${DATE_INPUT} id="ledger-from" value="${startDate}"></label>
    <label class="inline-field" for="ledger-to">إلى تاريخ: <input ${DATE_INPUT} id="ledger-to" value="${endDate}"></label>
    <label class="inline-field" for="ledger-place">المستودع:
      <select class="input" id="ledger-place">${selectOptions(recordChoices(warehouses), { stored: warehouseId, none: 'جميع المستودعات' })}</select></label>
    <button class="btn">${icon('search')}تطبيق الفلتر</button>
    <div class="choice" role="group" aria-label="السنة المالية">${years.slice(0, 3).map(
      (
        year,
      ) => html`<button type="button" class="btn btn-sm" aria-pressed="${String(year.id === fiscalYearId)}"
        ${act('click', handleLedgerFiscalYearChange, productId, year.id)}>${year.name}${year.is_active ? ' ★' : ''}</button>`,
    )}</div>
  </form>`
}

const inputValue = (id: string): string =>
  (document.getElementById(id) as HTMLInputElement | HTMLSelectElement | null)?.value ?? ''

const chooseYear = (productId: string) => handleLedgerFiscalYearChange(productId, inputValue('ledger-year'))

/** Another year brings its own dates, while the chosen warehouse is kept. */
function handleLedgerFiscalYearChange(productId: string, fiscalYearId: string): Promise<void> {
  return openProductLedgerModal(productId, { fiscalYearId, warehouseId: inputValue('ledger-place') })
}

function applyLedgerFilter(productId: string): unknown {
  const startDate = inputValue('ledger-from')
  const endDate = inputValue('ledger-to')
  if (startDate && endDate && endDate < startDate)
    return showToast('تاريخ نهاية الفترة لا يمكن أن يكون قبل تاريخ البداية.', 'error')
  return openProductLedgerModal(productId, {
    fiscalYearId: inputValue('ledger-year'),
    startDate,
    endDate,
    warehouseId: inputValue('ledger-place'),
  })
}

function cards(ledger: ShownLedger): Html {
  const { openingBalance, totalIncoming, totalOutgoing, netChange, closingBalance } = ledger.summary
  const { startDate, endDate } = ledger.asked
  return html`<div class="figures figures-row invoice-figures">
    ${figureCard(`رصيد أول المدة (قبل ${startDate})`, `${openingBalance}`, unitOf(ledger, 'وحدة'))}
    ${figureCard('إجمالي الوارد خلال الفترة (+)', signedText('+', totalIncoming), 'توريدات وإنتاج وتحويلات واردة', totalIncoming ? 'text-success' : '')}
    ${figureCard('إجمالي المنصرف خلال الفترة (-)', signedText('-', totalOutgoing), 'مبيعات واستهلاك وتحويلات صادرة', totalOutgoing ? 'text-danger' : '')}
    ${figureCard(`رصيد نهاية الفترة (في ${endDate})`, `${closingBalance}`, `صافي التغير: ${netChange >= 0 ? '+' : ''}${netChange}`)}
  </div>`
}

const TONES: Record<string, Tone> = { IN: 'success', OUT: 'danger', ADJUSTMENT: 'info', TRANSFER: 'quiet' }

/** The texts of a move, the same on screen and on paper. */
function ledgerCells(move: Movement) {
  const { in_quantity, out_quantity, unit_cost, total_value } = move
  return {
    date: formatShortDate(move.move_date),
    document: move.reference_doc || move.move_number || '-',
    type: move.type_label || move.type,
    warehouse: move.warehouse_name || '-',
    incoming: in_quantity > 0 ? `+${in_quantity}` : '-',
    outgoing: out_quantity > 0 ? `-${out_quantity}` : '-',
    cost: unit_cost > 0 ? costText(unit_cost) : '-',
    value: total_value > 0 ? moneyText(total_value) : '-',
    balance: String(move.running_balance),
    party: move.party_name || '-',
  }
}

const canOpenMoves = (): boolean => hasMember('openStockMovementDetailsModal')

function ledgerRow(move: Movement): Html {
  const cells = ledgerCells(move)
  return html`<tr>
    <td class="nowrap">${cells.date}</td><td class="code">${cells.document}</td><td>${badge(cells.type, TONES[move.type])}</td>
    <td>${cells.warehouse}</td><td class="num text-success"><bdi>${cells.incoming}</bdi></td><td class="num text-danger"><bdi>${cells.outgoing}</bdi></td>
    <td class="num">${cells.cost}</td><td class="num">${cells.value}</td><td class="num strong">${cells.balance}</td>
    <td>${cells.party}</td><td>${move.created_by || '-'}</td>
    ${
      canOpenMoves() &&
      html`<td><button type="button" class="btn btn-sm btn-quiet" title="عرض تفاصيل حركة المخزون" aria-label="عرض الحركة"
        ${callOnClick('openStockMovementDetailsModal', move.id)}>${icon('view')}</button></td>`
    }
  </tr>`
}

function drawRows({ summary, movements }: ShownLedger, rows: readonly Movement[]): void {
  const place = document.getElementById('ledger-rows')
  if (!place) return
  if (movements.length === 0)
    render(
      place,
      html`<p class="status-text">لا توجد حركات مخزنية مسجلة لهذا الصنف خلال الفترة المحددة.<br>الرصيد الافتتاحي هو: <b>${String(summary.openingBalance)}</b></p>`,
    )
  else
    renderTable(place, {
      rows,
      drawRow: ledgerRow,
      drawTable: (first) => html`<table class="table">
      <thead><tr><th>التاريخ والوقت</th><th>رقم المستند / المرجع</th><th>نوع الحركة</th><th>المستودع</th><th class="num">الوارد (+)</th
        ><th class="num">المنصرف (-)</th><th class="num">سعر الوحدة</th><th class="num">القيمة</th><th class="num">الرصيد التراكمي</th
        ><th>الطرف المرتبط</th><th>المسؤول</th>${canOpenMoves() && html`<th>الإجراءات</th>`}</tr></thead>
      <tbody>${first.map(ledgerRow)}</tbody></table>`,
    })
}

function filterLedgerRows(): void {
  if (!shown) return
  const wanted = normalizeArabic(inputValue('ledger-search'))
  const found = shown.movements.filter(({ move_number, type_label, reference_doc, party_name, notes }) =>
    normalizeArabic([move_number, type_label, reference_doc, party_name, notes].join(' ')).includes(wanted),
  )
  const count = document.getElementById('ledger-count')
  if (count) count.textContent = String(found.length)
  drawRows(shown, found)
}

async function printProductLedger(): Promise<void> {
  if (!shown) return showToast('بيانات كشف الحركة غير متوفرة للطباعة.', 'warning')
  if (!hasDaysToPrint(shown.fiscalYear, daysOf(shown))) return
  const { name, sku } = shown.product
  const file = `كشف_حركة_${safeFileName(sku || name || 'product')}.pdf`
  await openReportPreview(ledgerPaper(shown), file, `كشف حركة صنف — ${name}`, true)
}

/** Prints all moves, including those that the search hides. */
function ledgerPaper(ledger: ShownLedger): string {
  const { product, summary, movements, asked, fiscalYear } = ledger
  return a4Document({
    title: `كشف حركة صنف — ${product.name}`,
    landscape: true,
    css: CSS,
    body: html`<header class="print-header">
        ${companyBlock(session.currentCompany)}
        <div>${printedHeading('كشف حركة صنف (Item Movement Ledger)')}
          <div><b>${product.name}</b> (<bdi>${bidiWithCodes(product.sku || '-')}</bdi>)</div>
          <div>الباركود: <bdi>${product.barcode || '-'}</bdi> | وحدة القياس: ${unitOf(ledger, 'قطعة')}</div>
          <div>الفترة: <bdi>${asked.startDate || 'البداية'}</bdi> إلى <bdi>${asked.endDate || 'الآن'}</bdi>${bidi(outsideYearSuffix(fiscalYear, daysOf(ledger)))} | تاريخ الطباعة: ${printedAt()}</div>
          <div>المستخدم: ${session.currentUser?.name || 'مدير النظام'}</div></div>
      </header>
      ${summaryCards([
        { label: 'رصيد أول المدة', value: summary.openingBalance },
        { label: 'إجمالي الوارد (+)', value: signedText('+', summary.totalIncoming) },
        { label: 'إجمالي المنصرف (-)', value: signedText('-', summary.totalOutgoing) },
        { label: 'رصيد نهاية المدة', value: summary.closingBalance },
      ])}
      <table class="print-table">
        <thead><tr><th class="print-ordinal">#</th><th>التاريخ</th><th>رقم المستند</th><th>نوع الحركة</th><th>المستودع</th><th>الوارد (+)</th
          ><th>المنصرف (-)</th><th>سعر الوحدة</th><th>القيمة</th><th>الرصيد</th><th>الطرف المرتبط / البيان</th></tr></thead>
        <tbody>${movements.map((move, index) => {
          const cells = ledgerCells(move)
          return html`<tr><td class="print-ordinal">${index + 1}</td><td>${cells.date}</td><td><bdi>${bidiWithCodes(cells.document)}</bdi></td><td>${cells.type}</td>
            <td>${cells.warehouse}</td><td class="num">${cells.incoming}</td><td class="num">${cells.outgoing}</td><td class="num">${cells.cost}</td>
            <td class="num">${cells.value}</td><td class="num"><b>${cells.balance}</b></td><td>${bidiWithCodes(cells.party)}</td></tr>`
        })}${
          movements.length === 0 &&
          html`<tr><td colspan="11" class="print-empty">لا توجد حركات مسجلة لهذا الصنف خلال الفترة</td></tr>`
        }</tbody>
      </table>
      <footer class="print-footer"><span>نظام VUVIDAZUR AZE — إدارة الحسابات والمخازن لسطح المكتب</span
        ><span>مستخرج رسمي من قاعدة بيانات المنشأة</span></footer>`,
  })
}

const CSS = `@page { margin: 12mm 10mm 15mm; @bottom-right { content: "VUVIDAZUR AZE — كشف حركة صنف معتمد"; font-size: 9pt; } @bottom-left { font-size: 9pt; } }`

export const members = addMembers(
  { printProductLedger },
  withRight('inventory.product.view', { openProductLedgerModal }),
)
