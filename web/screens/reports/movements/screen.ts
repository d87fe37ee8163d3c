/** Screen with the movements and balances of warehouses, compared with the ledger. */
import type { ProductAnswer } from '../../../../src/stock/products/products.ts'
import type { WarehouseAnswer } from '../../../../src/stock/warehouses/warehouses.ts'
import { moneyText } from '../../../engines/index.ts'
import {
  badge,
  drawWithOlderRows,
  extendList,
  figureCard,
  loadList,
  numberText,
  PRINT_TOOL,
  periodFields,
  queryOf,
  readPeriod,
  signedText,
  type Tone,
  toolButton,
} from '../../../frame/index.ts'
import {
  type Answer,
  act,
  bidi,
  callApi,
  callOnClick,
  createPicker,
  type Failure,
  failureCard,
  type Html,
  html,
  icon,
  latest,
  loadingCard,
  loadRows,
  notice,
  type Picker,
  placePicker,
  recordChoices,
  render,
  renderTable,
  runForLoad,
  selectOptions,
} from '../../../kit/index.ts'
import { addMembers, erpModules } from '../../../shell/modules.ts'
import { hasPermission } from '../../../shell/session.ts'
import { daysOutsideYear, outsideYearNotice } from '../../fiscal/outsideYear.ts'
import { productOption } from '../../stock/productOption.ts'
import { findNewProduct } from '../../stock/scans.ts'
import { type Movement, type MovementReport, movementCells, TITLE } from './report.ts'

/** Without dates, the report covers the effective year. */
type Filters = Partial<MovementReport['filters']>

/** The filters of the last request. */
let lastFilters: Filters = {}
/** The number of moves on screen. */
let shownMoves = 0

/**
 * Loads the report with its first moves and draws it into a tab. A refresh keeps the filters, and all moves
 * if the user has scrolled.
 */
async function renderWarehouseMovementReport(view: HTMLElement, filters?: Filters): Promise<void> {
  const isRefresh = !filters && isDrawn(view)
  if (!isRefresh) lastFilters = filters ?? {}
  const isScrolled = isRefresh && (movesPlace(view)?.scrollTop ?? 0) > 0
  const isLatest = latest(view)
  if (!isDrawn(view)) render(view, loadingCard('جاري تجهيز تقرير حركة وأرصدة المستودعات...'))
  const path = `warehouse-movements/moves${queryOf(lastFilters)}`
  const [report, moves, warehouses] = await Promise.all([
    callApi<MovementReport>(
      'GET',
      `tenant/warehouse-movements${queryOf({ ...lastFilters, sumsOnly: 'true' })}`,
    ),
    loadList(path, isScrolled ? shownMoves : 1),
    loadRows<WarehouseAnswer>('warehouses'),
  ])
  if (!isLatest() || !view.isConnected) return
  if (!report.ok) return showFailure(view, report)
  if (!moves.ok) return showFailure(view, moves)
  draw(view, report.data, warehouses)
  const place = movesPlace(view)
  if (place) drawWithOlderRows<Movement>(place, path, moves.data, (rows) => drawTable(place, rows))
  erpModules._currentWarehouseMovementReport = () => loadWholeReport(report.data, path)
}

const movesPlace = (view: HTMLElement): HTMLElement | null => view.querySelector('#movement-rows')

/** Loads the moves that are not on screen yet, because prints show all of them. */
async function loadWholeReport(report: MovementReport, path: string): Promise<MovementReport | undefined> {
  const answer = await extendList(path)
  return answer.ok ? { ...report, movements: answer.data.rows as Movement[] } : undefined
}

const showFailure = (view: HTMLElement, failure: Failure): void =>
  render(
    view,
    failureCard(failure, act('click', resetFilters), 'حدث خطأ أثناء تحميل تقرير حركة وأرصدة المستودعات'),
  )

const isDrawn = (view: HTMLElement): boolean => view.querySelector('#movement-warehouse') !== null

function draw(view: HTMLElement, report: MovementReport, warehouses: readonly WarehouseAnswer[]): void {
  const { year, filters } = report
  const hasDays = daysOutsideYear(year, filters) !== 'all'
  render(
    view,
    html`${outsideYearNotice(year, filters)} ${hasDays && html`${verdict(report)} ${figures(report)}`}
      <section class="card list">
        <form role="search" ${act('submit', applyFilters)}>
          <div class="toolbar">
            <h3 class="card-title" title="${ABOUT}">${bidi(TITLE)}</h3>
            <span class="toolbar-gap"></span>
            ${toolButton(RESET_TOOL, act('click', resetFilters))}
            ${toolButton({ ...PRINT_TOOL, text: 'معاينة وطباعة التقرير (PDF)' }, callOnClick('printWarehouseMovementReport'))}
          </div>
          <div class="toolbar">${filterFields(report, warehouses)}</div>
        </form>
        ${hasDays && html`<div class="table-wrap" id="movement-rows"></div>`}
      </section>`,
  )
  placePicker(view, productPicker(report))
}

const RESET_TOOL = { text: 'إعادة تعيين الفلاتر', tooltip: 'إعادة تعيين الفلاتر', icon: 'unfilter' } as const

const ABOUT =
  'تقرير تشغيلي تفصيلي يوضح حركة المخزون الفعلية، الأرصدة التراكمية، والمطابقة الآلية مع حساب الأستاذ العام للمخزون (123)'

function verdict({ reconciliation }: MovementReport): Html {
  const { is_reconciled, status_label, notes, gl_account_code } = reconciliation
  const figure = (label: string, amount: number, look = '') =>
    html`<span>${label}: <b class="${look}"><bdi>${moneyText(amount)}</bdi></b></span>`
  return notice(
    is_reconciled ? 'success' : 'warning',
    is_reconciled ? 'check' : 'warning',
    html`<b role="status">${status_label}.</b> ${notes}
      <div class="verdict-totals">
        ${figure('تقييم المخزون التشغيلي', reconciliation.warehouse_valuation)}
        ${figure(`رصيد الأستاذ العام (${gl_account_code})`, reconciliation.gl_account_balance)}
        ${reconciliation.manual_moves_value !== 0 && figure('حركات يدوية بلا قيد', reconciliation.manual_moves_value)}
        ${figure('فارق التسوية', reconciliation.discrepancy, is_reconciled ? 'text-success' : 'text-danger')}
      </div>`,
  )
}

function figures({ summary }: MovementReport): Html {
  const pair = (figures: Record<string, number>) =>
    html`<div class="figure-pair">${Object.entries(figures).map(([name, figure]) => html`<span>${name}: <bdi>${numberText(figure)}</bdi></span>`)}</div>`
  const amount = (value: number) => html`<bdi class="nowrap">${moneyText(value)}</bdi>`
  const moved = (label: string, sign: '+' | '-', quantity: number, value: number) => {
    const look = sign === '+' ? 'text-success' : 'text-danger'
    const worth = html`<bdi class="nowrap">${signedText(sign, moneyText(value))}</bdi>`
    return figureCard(label, signedText(sign, numberText(quantity)), worth, quantity ? look : '')
  }
  const { transfers_in_value, transfers_out_value, adjustments_value, returns_value } = summary
  return html`<div class="figures figures-row">
    ${figureCard('رصيد أول المدة', numberText(summary.opening_quantity), amount(summary.opening_value))}
    ${moved('إجمالي الوارد', '+', summary.inbound_quantity, summary.inbound_value)}
    ${moved('إجمالي المنصرف', '-', summary.outbound_quantity, summary.outbound_value)}
    ${figureCard(
      'التحويلات المخزنية',
      pair({ وارد: summary.transfers_in_quantity, صادر: summary.transfers_out_quantity }),
      html`صافي القيمة: ${amount(transfers_in_value - transfers_out_value)}`,
    )}
    ${figureCard(
      'التسويات والمرتجعات',
      pair({ تسويات: summary.adjustments_quantity, مرتجع: summary.returns_quantity }),
      amount(adjustments_value + returns_value),
    )}
    ${figureCard('رصيد آخر المدة', numberText(summary.closing_quantity), amount(summary.closing_value))}
  </div>`
}

function filterFields({ warehouse, filters }: MovementReport, warehouses: readonly WarehouseAnswer[]): Html {
  const options = selectOptions(recordChoices(warehouses), {
    stored: warehouse.id === 'ALL' ? '' : warehouse.id,
    storedName: warehouse.name,
    none: '-- كافة المستودعات والفروع (شامل) --',
  })
  return html`<select class="input" id="movement-warehouse" name="warehouseId" aria-label="المستودع / الفرع">${options}</select>
    ${hasPermission('inventory.product.view') && html`<input id="movement-product">`}
    ${periodFields('movement', { dateFrom: filters.dateFrom ?? '', dateTo: filters.dateTo ?? '' }, ['من تاريخ:', 'إلى تاريخ:'])}
    <button class="btn">${icon('search')}عرض التقرير</button>`
}

/** Products are loaded when the picker is first focused, because there may be very many. */
function productPicker({ product }: MovementReport): Picker<ProductAnswer> {
  let products: Promise<Answer<ProductAnswer[]>> | undefined
  const ask = async () => {
    // All searches share this request, so it must not be cancelled together with the search that started it.
    const answer = await runForLoad(undefined, () => callApi<ProductAnswer[]>('GET', 'tenant/products'))
    if (!answer.ok) products = undefined
    return answer
  }
  const load = () => {
    products ??= ask()
    return products
  }
  const picker = createPicker<ProductAnswer>({
    id: 'movement-product',
    name: 'productId',
    label: 'الصنف / المنتج (اختياري)',
    placeholder: '-- كافة الأصناف والمنتجات --',
    noMatchText: 'لا توجد منتجات مطابقة للبحث',
    get rows() {
      return load()
    },
    show: (one) => productOption(one),
    findCode: (code) => findNewProduct(code, []),
    stored: product,
  })
  picker.element.addEventListener('focusin', load)
  return picker
}

/** The element that contains this tab. */
const viewContaining = (element: HTMLElement) => element.closest('.tab-area > *') as HTMLElement

function applyFilters({ currentTarget: form }: { currentTarget: HTMLElement }): unknown {
  const period = readPeriod(form, 'movement')
  if (!period) return undefined
  const chosen = Object.fromEntries(new FormData(form as HTMLFormElement)) as Filters
  return renderWarehouseMovementReport(viewContaining(form), { ...chosen, ...period })
}

const resetFilters = ({ currentTarget: button }: { currentTarget: HTMLElement }) =>
  renderWarehouseMovementReport(viewContaining(button), {})

function drawTable(place: HTMLElement, movements: readonly Movement[]): void {
  shownMoves = movements.length
  renderTable(place, {
    rows: movements,
    drawRow: movementRow,
    drawTable: (first) => html`<table class="table">
      <thead><tr><th class="code">رقم الحركة / التاريخ</th><th>الصنف والبيان</th><th>المستودع / الطرف المقابل</th
        ><th>نوع الحركة / المستند المرجعي</th><th class="num">الكمية</th><th class="num">متوسط التكلفة</th
        ><th class="num">القيمة</th><th class="num">رصيد الكمية</th><th class="num">رصيد القيمة</th><th class="table-actions"><span class="unseen">الإجراءات</span></th></tr></thead>
      <tbody>${first.length > 0 ? first.map(movementRow) : NOTHING}</tbody></table>`,
  })
}

const NOTHING = html`<tr><td class="table-empty" colspan="10">لا توجد حركات مسجلة للفترة والمستودع المحدد
  <small class="cell-note">جرب تغيير نطاق التواريخ أو اختيار مستودع آخر.</small></td></tr>`

const TONES: Readonly<Record<string, Tone>> = {
  INBOUND: 'success',
  RETURN_IN: 'success',
  OUTBOUND: 'danger',
  RETURN_OUT: 'danger',
  TRANSFER_IN: 'info',
  TRANSFER_OUT: 'info',
  TRANSFER_INTERNAL: 'info',
  ADJUSTMENT: 'warning',
}

function movementRow(move: Movement): Html {
  const { quantity, ...cells } = movementCells(move)
  return html`<tr>
    <td class="code">${cells.number}<small class="cell-note">${cells.moment}</small></td>
    <td><span class="strong">${cells.product}</span><small class="cell-note">${cells.article}</small></td>
    <td>${cells.warehouse}<small class="cell-note">${cells.party}</small></td>
    <td>${badge(cells.type, TONES[move.type_category] ?? 'quiet')}<small class="cell-note">${bidi(cells.reference)}</small></td>
    <td class="num strong ${quantity.look}">${quantity.text}</td>
    <td class="num">${cells.cost}</td><td class="num">${cells.value}</td>
    <td class="num strong">${cells.balanceQuantity}</td><td class="num strong">${cells.balanceValue}</td>
    <td class="table-actions">${
      hasPermission('inventory.transfer.view', 'inventory.movement.view') &&
      html`<button type="button" class="btn btn-sm btn-quiet" title="عرض تفاصيل حركة المخزون" aria-label="عرض"
        ${callOnClick('openStockMovementDetailsModal', move.id)}>${icon('view')}</button>`
    }</td></tr>`
}

export const members = addMembers({ renderWarehouseMovementReport })
