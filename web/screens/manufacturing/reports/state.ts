/** The state of the reports screen, kept while the application is open: report, filters and their lists. */
import type { ReportFilters } from '../../../../src/manufacturing/reports/filters.ts'
import type { ReportFilterOptions } from '../../../../src/manufacturing/reports/options.ts'
import type { ReportCatalogEntry } from '../../../../src/manufacturing/reports/registry.ts'
import type { Choice, Failure } from '../../../kit/index.ts'
import type { Values } from './figures.ts'
import { type ReportKey, VIEWS } from './views/index.ts'

/** The filters are shared by all reports. An empty text means no filter. */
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

/** A product category or an order status. */
export type Coded = Record<'code' | 'name', string>

export type Year = Choice & Pick<ReportFilterOptions['fiscalYears'][number], 'start_date' | 'end_date'>

export interface Lists {
  fiscalYears: Year[]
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
  /** As the server has interpreted them. */
  filters?: Partial<ReportFilters>
}

export type ListedReport = Pick<ReportCatalogEntry, 'num' | 'key' | 'title'>

interface State {
  container?: HTMLElement
  key: ReportKey
  /** The report that was received last. It stays while another one is loading, and if that fails. */
  report?: Report
  catalog: ListedReport[]
  lists: Lists
  filters: Filters
  isLoading: boolean
  failure?: Failure
}

/** Used until the server has sent its catalogue. */
const MANUFACTURING_REPORTS_LIST: ListedReport[] = Object.entries(VIEWS).map(([key, { title }], i) => ({
  num: i + 1,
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

export function resetState(): void {
  state.filters = { ...NO_FILTERS }
  state.report = undefined
}
