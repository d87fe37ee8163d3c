/** Loads the catalogue, the filter lists and the reports from the server. */
import { callApi, type Failure, latest } from '../../../kit/index.ts'
import { adoptLists } from './filters.ts'
import { type ListedReport, type Lists, type Report, state } from './state.ts'

const PATH = 'tenant/manufacturing-reports'

/** Whether there was no response, or none that can be parsed. */
const isUnanswered = ({ code }: Failure): boolean => code === 'NO_ANSWER' || code === 'NO_JSON'

/** Only logs the failure, because the page can continue with the lists it has. */
function logUnanswered(what: string, failure: Failure): void {
  if (isUnanswered(failure)) console.warn(`[MfgReports] ${what}`, failure.message)
}

export async function loadCatalog(): Promise<void> {
  const answer = await callApi<ListedReport[]>('GET', `${PATH}/catalog`)
  if (!answer.ok) return logUnanswered('Could not load catalog:', answer)
  if (answer.data?.length > 0) state.catalog = answer.data.toSorted((a, b) => a.num - b.num)
}

/** If the user may not read the lists of the reports, the general ones are used. */
export async function loadLists(): Promise<void> {
  const answer = await callApi<Lists>('GET', `${PATH}/filter-options`)
  if (answer.ok && answer.data) return adoptLists(answer.data)
  if (!answer.ok && (isUnanswered(answer) || answer.code === 'ENDED'))
    return logUnanswered('Could not load lookups:', answer)
  const [warehouses, products, fiscalYears] = await Promise.all(
    ['warehouses', 'products', 'fiscal-years'].map((path) => callApi<never[]>('GET', `tenant/${path}`)),
  )
  adoptLists({
    warehouses: warehouses?.ok ? warehouses.data : undefined,
    products: products?.ok ? products.data : undefined,
    fiscalYears: fiscalYears?.ok ? fiscalYears.data : undefined,
  })
}

/** Contains only the filters that are set. */
function reportQuery(): URLSearchParams {
  const { status, search, shortageOnly, ...choices } = state.filters
  const set = {
    ...choices,
    status: status === 'ALL' ? '' : status,
    search,
    shortageOnly: shortageOnly ? 'true' : '',
  }
  return new URLSearchParams(Object.entries(set).filter(([, value]) => value !== ''))
}

/**
 * Loads the selected report with the current filters. Responses to earlier calls are ignored, because their
 * filters have changed.
 */
export async function loadReport(
  redraw: () => void,
  { withLists = false, isRefresh = false } = {},
): Promise<void> {
  const isLatest = latest(state, state.container?.querySelector('#mfg-report-content'))
  if (!isRefresh) {
    Object.assign(state, { isLoading: true, failure: undefined })
    redraw()
  }
  if (withLists) {
    await refreshProducts(isLatest)
    if (!isLatest()) return
  }
  const answer = await callApi<Report>('GET', `${PATH}/${encodeURIComponent(state.key)}?${reportQuery()}`)
  if (!isLatest()) return
  Object.assign(state, { isLoading: false, failure: undefined })
  if (answer.ok) {
    state.report = answer.data
    adoptLists(answer.data.filterOptions)
  } else {
    state.failure = withReason(answer)
    console.error('[MfgReports] Load error:', state.failure.message)
  }
  redraw()
}

/**
 * Loads the products of the selected warehouse and year. A selected product that is not among them is
 * cleared.
 */
async function refreshProducts(isLatest: () => boolean): Promise<void> {
  const { warehouseId, fiscalYearId } = state.filters
  const chosen = Object.entries({ warehouseId, fiscalYearId }).filter(([, value]) => value)
  // Tracked separately, because the filter lists are not part of the report.
  latest(refreshProducts, state.container, true)
  const answer = await callApi<Lists>('GET', `${PATH}/filter-options?${new URLSearchParams(chosen)}`)
  if (!answer.ok) return logUnanswered('Could not refresh dependent options:', answer)
  if (!isLatest()) return
  const { products, categories } = answer.data
  adoptLists({ products, categories })
}

const withReason = (failure: Failure): Failure =>
  ['NO_REASON', 'NO_JSON'].includes(failure.code)
    ? { ...failure, message: `فشل تحميل التقرير (${failure.status})` }
    : failure
