/** The search of lists: its field above the table, the remembered text, and the rows that match it. */
import { normalizeArabic } from '../../core/text.ts'
import { type ActEvent, act } from '../kit/act.ts'
import { type Html, html } from '../kit/html.ts'
import { icon } from '../kit/icons.ts'
import { readStored, writeStored } from '../kit/stored.ts'
import { fieldOf } from './columns.ts'
import { redrawTable } from './lists.ts'

export type SearchMode = 'all' | 'name' | 'code'

/** The search text of a list, as typed. Kept until the window closes or the user signs out. */
export interface SearchQuery {
  text: string
  mode: SearchMode
}

export const isSearching = ({ text }: Pick<SearchQuery, 'text'>): boolean => text.trim() !== ''

/** The fields that a list searches. */
export interface SearchFields {
  nameFields?: readonly string[]
  codeFields?: readonly string[]
  /**
   * Returns the normalised text of a row that a search in this mode compares. Without it, the fields above
   * are searched.
   */
  searchedText?(row: object, mode: SearchMode): string
}

/** The fields searched in lists that declare none. */
const NAME_FIELDS = [
  'name product_name customer_name supplier_name employee_name',
  'account_name project_name title party_name description',
].flatMap((names) => names.split(' '))
const CODE_FIELDS = [
  'code sku barcode invoice_number move_number entry_number voucher_number',
  'payment_number work_order_number account_code employee_code',
].flatMap((names) => names.split(' '))

const storageKey = (moduleKey: string): string => `dirozudov_aduvur_${moduleKey}`

/** Also holds queries that could not be written to `sessionStorage`. */
const queries = new Map<string, SearchQuery>()

export function getQuery(moduleKey: string): SearchQuery {
  const known = queries.get(moduleKey)
  if (known) return known
  const stored = readStored<Partial<SearchQuery>>('sessionStorage', storageKey(moduleKey))
  const query = { text: String(stored?.text ?? ''), mode: stored?.mode ?? 'all' }
  if (stored) queries.set(moduleKey, query)
  return query
}

export function setQuery(moduleKey: string, text?: string, mode?: SearchMode): SearchQuery {
  const current = getQuery(moduleKey)
  const query = { text: String(text ?? current.text), mode: mode ?? current.mode }
  queries.set(moduleKey, query)
  writeStored('sessionStorage', storageKey(moduleKey), query)
  return query
}

export function clearQuery(moduleKey: string): void {
  setQuery(moduleKey, '', 'all')
}

/** The fields that a search in this mode compares. */
export function fieldsFor(
  mode: SearchMode,
  { nameFields = NAME_FIELDS, codeFields = CODE_FIELDS }: SearchFields,
): readonly string[] {
  return mode === 'name' ? nameFields : mode === 'code' ? codeFields : [...nameFields, ...codeFields]
}

/** The rows that contain the search text, regardless of how Arabic letters are spelled. */
export function filterList<Row extends object>(
  rows: readonly Row[],
  { text, mode }: SearchQuery,
  searchFields: SearchFields = {},
): readonly Row[] {
  if (!Array.isArray(rows) || !isSearching({ text })) return rows
  const wanted = normalizeArabic(text)
  const { searchedText } = searchFields
  if (searchedText) return rows.filter((row) => searchedText(row, mode).includes(wanted))
  const fields = fieldsFor(mode, searchFields)
  const matches = (value: unknown) =>
    value !== null && value !== undefined && normalizeArabic(value).includes(wanted)
  return rows.filter((row) => row && fields.some((field) => matches(fieldOf(row, field))))
}

/** Searches after each letter. The toolbar is not redrawn, to keep the cursor in the field. */
export function handleInput(moduleKey: string, text: string): void {
  setQuery(moduleKey, text)
  showClearButton(moduleKey, isSearching({ text }))
  redrawTable(moduleKey)
}

export function clearSearch(moduleKey: string): void {
  clearQuery(moduleKey)
  const input = document.getElementById(`search-input-${moduleKey}`) as HTMLInputElement | null
  if (input) input.value = ''
  input?.focus()
  showClearButton(moduleKey, false)
  redrawTable(moduleKey)
}

export function handleModeChange(moduleKey: string, mode: SearchMode): void {
  setQuery(moduleKey, undefined, mode)
  redrawTable(moduleKey)
}

function showClearButton(moduleKey: string, isShown: boolean): void {
  const button = document.getElementById(`search-clear-${moduleKey}`)
  if (button) button.hidden = !isShown
}

const MODES: Record<SearchMode, string> = { all: 'الكل', name: 'الاسم', code: 'الكود' }

/** The search field of a list, with a choice of the fields to search. */
export function searchToolbar(
  moduleKey: string,
  { text, mode }: SearchQuery,
  placeholder = 'ابحث بالاسم أو الكود...',
): Html {
  const options = Object.entries(MODES).map(
    ([value, label]) => html`<option value="${value}"${value === mode && html` selected`}>${label}</option>`,
  )
  return html`<div class="toolbar-box">
    <span class="search-box" data-hint="${placeholder}">
      <input class="input" type="search" id="search-input-${moduleKey}" value="${text}" autocomplete="off"
        placeholder="${placeholder}" aria-label="${placeholder}"
        ${act('input', onInput, moduleKey)} ${act('keydown', onKey, moduleKey)}>
      <button type="button" class="btn btn-sm btn-quiet" id="search-clear-${moduleKey}" ${!isSearching({ text }) && html`hidden`}
        title="مسح نص البحث" aria-label="مسح نص البحث" ${act('click', clearSearch, moduleKey)}>${icon('close')}</button>
    </span>
    <select class="input" id="search-mode-${moduleKey}" title="مجال البحث" aria-label="مجال البحث"
      ${act('change', onMode, moduleKey)}>${options}</select>
  </div>`
}

function onInput(moduleKey: string, { currentTarget }: ActEvent<'input'>): void {
  handleInput(moduleKey, (currentTarget as HTMLInputElement).value)
}

function onKey(moduleKey: string, event: ActEvent<'keydown'>): void {
  if (event.key !== 'Escape') return
  event.preventDefault()
  clearSearch(moduleKey)
}

function onMode(moduleKey: string, { currentTarget }: ActEvent<'change'>): void {
  handleModeChange(moduleKey, (currentTarget as HTMLSelectElement).value as SearchMode)
}

export const erpSearchEngine = {
  getQuery,
  setQuery,
  clearQuery,
  handleInput,
  clearSearch,
  handleModeChange,
  normalizeArabic,
  filterList,
  renderToolbar: searchToolbar,
}
