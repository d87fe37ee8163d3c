/** The list of all bills of materials, with today's cost of one batch. */
import { sum } from '../../../../core/aggregates.ts'
import { normalizeArabic } from '../../../../core/text.ts'
import { getDecimalPlaces, type ListReport, moneyText, printTable } from '../../../engines/index.ts'
import {
  actionButton,
  callButton,
  figureCard,
  firstRecordMessage,
  numberText,
  textWithNote,
} from '../../../frame/index.ts'
import {
  act,
  answerView,
  callApi,
  callOnClick,
  type Html,
  html,
  icon,
  latest,
  render,
  renderTable,
  showToast,
} from '../../../kit/index.ts'
import { addMembers } from '../../../shell/modules.ts'
import { canUserPrintBomDetails, canUserPrintBomList } from './printRights.ts'
import { batchSize, type ListedBom, stateBadge, stateText, versionOf } from './wording.ts'

/** The bills of the last response. */
let loaded: readonly ListedBom[] = []

export const listedBom = (id: string): ListedBom | undefined => loaded.find((bom) => bom.id === id)

export async function renderBomRegister(view: HTMLElement): Promise<void> {
  const isLatest = latest(view)
  const answer = await callApi<ListedBom[]>('GET', 'tenant/boms')
  if (!isLatest() || !view.isConnected) return
  if (answer.ok) loaded = answer.data
  // Keep the search text when the list is loaded again.
  const query = searchText()
  const retry = callOnClick('switchMfgTab', 'boms')
  render(
    view,
    answerView(answer, { empty: emptyRegister(), retry }, (boms) => register(boms, query)),
  )
  if (view.querySelector('#bom-rows')) filterBomsTable()
}

const emptyRegister = () =>
  firstRecordMessage(
    'لا توجد قوائم مواد ووصفات (BOM) مسجلة',
    'قم بإنشاء قائمة مواد لتحديد نسب استهلاك الخامات ومواد التعبئة لكل دفعة تصنيع واحتساب التكلفة القياسية بدقة.',
    { text: 'إنشاء قائمة مواد جديدة (BOM)', call: 'openAddBomModal' },
  )

/** The list must not be empty. */
const meanUnitCost = (boms: readonly ListedBom[]): number => sum(boms, 'unitCost', 4) / boms.length

function register(boms: readonly ListedBom[], query: string): Html {
  const active = boms.filter(({ is_active }) => is_active).length
  return html`<div class="figures figures-row">
      ${figureCard('إجمالي وصفات التصنيع (BOMs)', `${boms.length}`, 'وصفة')}
      ${figureCard('الوصفات النشطة للتشغيل', `${active}`, 'وصفة نشطة')}
      ${figureCard('متوسط تكلفة الوحدة المصنعة', moneyText(meanUnitCost(boms)))}
    </div>
    <section class="card list">
      <div class="toolbar">
        <input type="search" class="input" id="bom-search-input" autocomplete="off" aria-label="بحث في الوصفات" value="${query}"
          placeholder="بحث بكود الوصفة أو اسمها أو المنتج..." ${act('input', filterBomsTable)}>
        <span class="toolbar-gap"></span>
        ${
          canUserPrintBomList() &&
          html`<button type="button" class="btn" title="طباعة قائمة وصفات الإنتاج (PDF)" ${act('click', printBOMList)}>${icon('print')}طباعة قائمة التراكيب (PDF)</button>`
        }
        ${callButton({ text: 'إضافة وصفة إنتاج جديدة (BOM)', call: 'openAddBomModal', isMain: true })}
      </div>
      <div class="table-wrap" id="bom-rows"></div>
    </section>`
}

const searchText = (): string =>
  (document.getElementById('bom-search-input') as HTMLInputElement | null)?.value.trim() ?? ''

const containsQuery = (query: string, ...texts: (string | null)[]): boolean =>
  normalizeArabic(texts.join(' ')).includes(normalizeArabic(query))

/** Shows only the bills that match the search field. */
function filterBomsTable(): void {
  const place = document.getElementById('bom-rows')
  const query = searchText()
  const rows = loaded.filter((bom) => containsQuery(query, bom.code, bom.name, bom.finished_product_name))
  if (place) renderTable(place, { rows, drawTable, drawRow })
}

const drawTable = (boms: readonly ListedBom[]): Html =>
  html`<table class="table">
    <thead><tr><th>كود الوصفة</th><th>اسم شجرة المنتج (BOM)</th><th>المنتج التام المستهدف</th><th>حجم الدفعة</th><th>المكونات</th
      ><th class="num">تكلفة الخامات</th><th class="num">إجمالي التكلفة</th><th class="num">تكلفة الوحدة</th><th>الحالة</th
      ><th class="table-actions">الإجراءات</th></tr></thead>
    <tbody>${boms.map(drawRow)}</tbody>
  </table>`

function drawRow(bom: ListedBom): Html {
  const { id, is_active } = bom
  return html`<tr>
    <td class="nowrap"><bdi class="strong">${bom.code}</bdi> <span class="badge">${versionOf(bom)}</span></td>
    <td>${textWithNote(bom.name, bom.notes)}</td>
    <td>${textWithNote(bom.finished_product_name || '-', bom.finished_product_sku)}</td>
    <td class="nowrap">${batchSize(bom)}</td>
    <td class="nowrap">${numberText(bom.items_count)} مكون</td>
    <td class="num">${moneyText(bom.plannedMaterialCost)}</td>
    <td class="num">${moneyText(bom.totalEstimatedCost)}</td>
    <td class="num strong">${moneyText(bom.unitCost)}</td>
    <td>${stateBadge(bom)}</td>
    <td class="table-actions">
      ${actionButton({ text: 'كشف', tooltip: 'عرض تفاصيل الوصفة والمكونات', icon: 'view', call: 'openViewBomModal', args: [id] })}
      ${actionButton({ text: 'تعديل', tooltip: 'تعديل شجرة المنتج', icon: 'edit', call: 'openEditBomModal', args: [id] })}
      ${
        is_active
          ? actionButton({
              text: 'تعطيل',
              tooltip: 'تعطيل الوصفة',
              call: 'handleToggleBomActive',
              args: [id],
            })
          : actionButton({
              text: 'تفعيل',
              tooltip: 'تفعيل الوصفة',
              call: 'handleToggleBomActive',
              args: [id],
            })
      }
    </td>
  </tr>`
}

/** Prints the bills that match the search field. In print, the search includes the product's SKU. */
function printBOMList(): unknown {
  if (!canUserPrintBomList()) return showToast('غير مصرح لك بطباعة قائمة التراكيب وقوائم المواد.', 'error')
  const query = searchText()
  const boms = loaded.filter((bom) =>
    containsQuery(query, bom.code, bom.name, bom.finished_product_name, bom.finished_product_sku),
  )
  if (boms.length === 0) return showToast('لا توجد وصفات مطابقة لمعايير البحث للطباعة.', 'warning')
  const subtitle = query
    ? `تم تطبيق التصفية والبحث: "${query}"`
    : 'تقرير شامل بكافة وصفات وتراكيب التصنيع المعتمدة'
  return printTable<ListedBom>({
    title: 'سجل وقائمة شجرة المنتجات ووصفات الإنتاج (BOM Register)',
    subtitle: `${subtitle} | عدد السجلات: ${boms.length}`,
    orientation: 'landscape',
    data: boms,
    summaryCards: [
      { label: 'إجمالي الوصفات المعروضة', value: `${boms.length} وصفة` },
      { label: 'الوصفات النشطة للتصنيع', value: `${boms.filter(({ is_active }) => is_active).length} وصفة` },
      {
        label: 'إجمالي تكلفة الدفعات القياسية',
        value: moneyText(sum(boms, 'totalEstimatedCost', getDecimalPlaces())),
      },
      { label: 'متوسط تكلفة الوحدة المصنعة', value: moneyText(meanUnitCost(boms)) },
    ],
    columns: PRINTED,
  })
}

const PRINTED: ListReport<ListedBom>['columns'] = [
  {
    key: 'code',
    label: 'كود الوصفة',
    align: 'center',
    getValue: (bom) => `${bom.code || '-'} (${versionOf(bom)})`,
  },
  { key: 'name', label: 'اسم شجرة المنتج (الوصفة)', align: 'right', getValue: ({ name }) => name || '-' },
  {
    key: 'product',
    label: 'المنتج التام وكوده',
    align: 'right',
    getValue: (bom) => `${bom.finished_product_name || '-'} [${bom.finished_product_sku || '-'}]`,
  },
  { key: 'yield', label: 'حجم التشغيلة القياسية', align: 'center', getValue: batchSize },
  {
    key: 'items_count',
    label: 'المكونات',
    align: 'center',
    getValue: ({ items_count }) => `${items_count} صنف`,
  },
  {
    key: 'mat_cost',
    label: 'تكلفة الخامات',
    align: 'right',
    getValue: ({ plannedMaterialCost }) => moneyText(plannedMaterialCost),
  },
  {
    key: 'total_cost',
    label: 'إجمالي تكلفة الدفعة',
    align: 'right',
    getValue: ({ totalEstimatedCost }) => moneyText(totalEstimatedCost),
  },
  {
    key: 'unit_cost',
    label: 'تكلفة الوحدة',
    align: 'right',
    getValue: ({ unitCost }) => moneyText(unitCost),
  },
  { key: 'status', label: 'الحالة', align: 'center', getValue: stateText },
]

export const members = addMembers({
  filterBomsTable,
  printBOMList,
  canUserPrintBomList,
  canUserPrintBomDetails,
})
