/**
 * Lists of records, each defined once by `defineList`. `loading.ts` requests the rows in parts, and
 * `extent.ts` tracks how many are loaded. `shown.ts` filters and sorts them, `shell.ts` and `table.ts` draw
 * them, and `output.ts` prints and exports them.
 */
import type { PermissionKey } from '../../../src/db/permissionCatalogue.ts'
import type {
  ColumnDescriptor,
  ListSettings,
  SearchQuery,
  SortField,
  SummaryCard,
} from '../../engines/index.ts'
import type { Html } from '../../kit/index.ts'
import type { RowAction } from './actions.ts'
import { type Column, descriptorsFor, sortTypesOf } from './columns.ts'
import type { Output } from './output.ts'
import { cachedPerRow, searchedTexts, sortedValues } from './shownText.ts'
import { listTable } from './table.ts'

/** The definition of a list by its subject. `ArrangedRow` is what `arrange` makes of the rows. */
export interface ListDefinition<Row extends object, ArrangedRow extends Row = Row>
  extends Omit<ListSettings, 'sortFields'>,
    ListDetails<Row> {
  columns: readonly Column<Row, ArrangedRow>[]
  /** The sortable fields and their labels. */
  sortFields: { readonly [Field in keyof Row]?: string }
  /** The actions for a row. */
  actions?(row: ArrangedRow): readonly (RowAction | Html | false)[]
  /** The message for a search without results. The search text follows it. */
  nothingFound: string
  /** Transforms the rows for the table, for example into a tree. */
  arrange?(rows: readonly Row[], search: SearchQuery): readonly ArrangedRow[]
  rowAttributes?(row: ArrangedRow): Html | false
}

export interface ListSum<Row> {
  label: string
  /** The amount that a row adds. */
  of(row: Row): number
}

interface ListDetails<Row extends object> {
  /** The key in `moduleConfigs` and `moduleData`. */
  name: string
  /** The title of the printed report and the workbook. */
  printTitle: string
  printSubtitle: string
  printOrientation?: 'landscape' | 'portrait'
  /** The rights for exporting and printing the list; null if all users who see it may do both. */
  outputRights: Record<Output, PermissionKey> | null
  /** The start of an exported file's name. */
  filenamePrefix: string
  /** Key figures above the printed table, from the printed rows and from all rows. */
  getSummaryCards?(printed: readonly Row[], all: readonly Row[]): readonly SummaryCard[]
  /** Sums shown beside the row count. The keys are the names of the server's sums over a long list. */
  sums?: Readonly<Record<string, ListSum<Row>>>
  /** Buttons beside the search field. */
  extraHeaderButtons?(): Html
  /** Adds computed fields to a row, for sorting, table, report and workbook. */
  prepareRow?(row: Row): Row
}

/** A list as `defineList` prepares it for the frame and the engines. */
export interface ModuleConfig<Row extends object = object> extends ListSettings, ListDetails<Row> {
  sortFields: readonly SortField[]
  printColumns: readonly ColumnDescriptor<Row>[]
  exportColumns: readonly ColumnDescriptor<Row>[]
  /** The value by which a row is sorted. */
  sortedValue(row: Row, field: string): unknown
  renderTable(rows: readonly Row[], search: SearchQuery): Html
  /** Draws a table of any length into an element. */
  drawTable(place: Element, rows: readonly Row[], search: SearchQuery): void
}

export const moduleConfigs: Record<string, ModuleConfig> = {}

/** Creates a list from its definition: table, search, sorting, printed report and workbook. */
export function defineList<Row extends object, ArrangedRow extends Row = Row>(
  definition: ListDefinition<Row, ArrangedRow>,
): void {
  const { columns, sortFields, sortTypes, searchConfig, prepareRow, arrange } = definition
  // The cells of an arranged list, such as a tree, need the arranged row, not only the loaded one.
  const shown = columns.map((column) => (arrange ? { ...column, cell: undefined } : column)) as Column<Row>[]
  const config: ModuleConfig<Row> = {
    ...definition,
    sortFields: Object.entries(sortFields).map(([key, label]) => ({ key, label: String(label) })),
    sortTypes: { ...sortTypesOf(columns), ...sortTypes },
    searchConfig: { ...searchConfig, searchedText: searchedTexts(shown, searchConfig) },
    sortedValue: sortedValues(shown),
    prepareRow: prepareRow && cachedPerRow(prepareRow),
    printColumns: descriptorsFor('print', columns),
    exportColumns: descriptorsFor('workbook', columns),
    ...listTable(definition),
  }
  moduleConfigs[definition.name] = config
}
