/** What the page remembers while the application is open: its report, its filters and what they offer. */
import type { ReportFilters } from '../../../../src/manufacturing/reports/filters.ts'
import type { ReportFilterOptions } from '../../../../src/manufacturing/reports/options.ts'
import type { ReportCatalogEntry } from '../../../../src/manufacturing/reports/registry.ts'
import type { Choice, Failure } from '../../../kit/index.ts'
import type { Values } from './figures.ts'
import { type ReportKey, VIEWS } from './views/index.ts'

/** One record of filters for all reports. An empty text stands for no choice. */
const NO_FILTERS = {
  fiscalYearId: '',
  periodId: '',
  dateFrom: '',
  dateTo: '',
  warehouseId: '',
  category: '',
  productId: '',
  status: 'ALL',
  search: '',
  shortageOnly: false,
}

export type Filters = typeof NO_FILTERS

export type ListedProduct = Pick<
  ReportFilterOptions['products'][number],
  'id' | 'name' | 'sku' | 'item_type' | 'category'
>

/** A kind of product, or a state of orders. */
export type Coded = Record<'code' | 'name', string>

export interface Lists {
  fiscalYears: Choice[]
  warehouses: Choice[]
  products: ListedProduct[]
  categories: Coded[]
  statuses: Coded[]
}

export interface Report {
  reportKey: ReportKey
  reportTitle?: string
  summary?: Values
  rows?: Values[]
  calculationRule?: string
  rulesNotice?: string
  filterOptions?: Partial<Lists>
  /** As the server has understood them. */
  filters?: Partial<ReportFilters>
}

export type ListedReport = Pick<ReportCatalogEntry, 'num' | 'key' | 'title'>

interface State {
  container?: HTMLElement
  key: ReportKey
  /** What was received last. It stays while another report is on its way, and when that one fails. */
  report?: Report
  catalog: ListedReport[]
  lists: Lists
  filters: Filters
  isLoading: boolean
  failure?: Failure
}

/** What is offered until the server has said what there is. */
const MANUFACTURING_REPORTS_LIST: ListedReport[] = Object.entries(VIEWS).map(([key, { title }], place) => ({
  num: place + 1,
  key,
  title,
}))

const DEFAULT_CATEGORIES: Coded[] = [
  { code: 'FINISHED_GOODS', name: 'منتج تام الصنع' },
  { code: 'SEMI_FINISHED', name: 'نصف مصنع' },
  { code: 'RAW_MATERIAL', name: 'مادة خام' },
  { code: 'PACKAGING', name: 'مواد تعبئة وتغليف' },
  { code: 'SERVICE', name: 'خدمي' },
]

const DEFAULT_STATUSES: Coded[] = [
  { code: 'COMPLETED', name: 'مكتمل بالكامل' },
  { code: 'IN_PROGRESS', name: 'قيد التنفيذ' },
  { code: 'PARTIALLY_COMPLETED', name: 'مكتمل جزئياً' },
  { code: 'RELEASED', name: 'معتمد / جاهز للتشغيل' },
  { code: 'DRAFT', name: 'مسودة' },
  { code: 'CANCELLED', name: 'ملغي' },
]

export const state: State = {
  key: 'production_order_register',
  catalog: MANUFACTURING_REPORTS_LIST,
  lists: {
    fiscalYears: [],
    warehouses: [],
    products: [],
    categories: DEFAULT_CATEGORIES,
    statuses: DEFAULT_STATUSES,
  },
  filters: { ...NO_FILTERS },
  isLoading: false,
}

export function forgetFilters(): void {
  state.filters = { ...NO_FILTERS }
  state.report = undefined
}
