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
import { oncePerRow, searchedTexts, sortedValues } from './shownText.ts'
import { listTable } from './table.ts'

/** A list as its subject describes it. */
export interface ListDefinition<Row extends object, Entry extends Row = Row>
  extends Omit<ListSettings, 'sortFields'>,
    Report<Row> {
  columns: readonly Column<Row, Entry>[]
  /** What the list can be sorted by, and what that is called. */
  sortFields: { readonly [Field in keyof Row]?: string }
  /** What can be done with a row. */
  actions?(entry: Entry): readonly (RowAction | Html | false)[]
  /** Says that a search has found nothing; what was searched for follows. */
  nothingFound: string
  /** Shows the rows in another form, such as a tree. */
  arrange?(rows: readonly Row[], search: SearchQuery): readonly Entry[]
  /** Attributes of a row on screen. */
  rowAttributes?(entry: Entry): Html | false
}

export interface ListSum<Row> {
  label: string
  /** What a row adds. */
  of(row: Row): number
}

interface Report<Row extends object> {
  /** Its key among all lists and among the loaded rows. */
  name: string
  /** The head of the printed report and of the workbook. */
  printTitle: string
  printSubtitle: string
  printOrientation?: 'landscape' | 'portrait'
  /** The rights that it takes to export the list and to print it; null where all may who see it. */
  outputRights: Record<Output, PermissionKey> | null
  /** Begins the name of an exported file. */
  filenamePrefix: string
  /** Figures above the printed table: of the rows in it, and of all. */
  getSummaryCards?(printed: readonly Row[], all: readonly Row[]): readonly SummaryCard[]
  /** What the rows come to, said beside their count: by the names that the server gives sums over a long list. */
  sums?: Readonly<Record<string, ListSum<Row>>>
  /** Buttons beside the search. */
  extraHeaderButtons?(): Html
  /** Adds to a row what is computed from it, for sorting, screen, paper and workbook alike. */
  prepareRow?(row: Row): Row
}

/** A list as the frame and the engines read it. */
export interface ModuleConfig<Row extends object = object> extends ListSettings, Report<Row> {
  sortFields: readonly SortField[]
  printColumns: readonly ColumnDescriptor<Row>[]
  exportColumns: readonly ColumnDescriptor<Row>[]
  /** What a row is sorted by. */
  sortedValue(row: Row, field: string): unknown
  /** The whole table. */
  renderTable(rows: readonly Row[], search: SearchQuery): Html
  /** Draws the table, however long it is. */
  drawTable(place: Element, rows: readonly Row[], search: SearchQuery): void
}

/** All lists by their names. */
export const moduleConfigs: Record<string, ModuleConfig> = {}

/** Makes a list of its description: table, search, sorting, printed report and workbook. */
export function defineList<Row extends object, Entry extends Row = Row>(
  definition: ListDefinition<Row, Entry>,
): void {
  const { columns, sortFields, sortTypes, searchConfig, prepareRow, arrange } = definition
  // Cells of an arranged list, such as a tree, need more than the row.
  const shown = columns.map((column) => (arrange ? { ...column, cell: undefined } : column)) as Column<Row>[]
  const config: ModuleConfig<Row> = {
    ...definition,
    sortFields: Object.entries(sortFields).map(([key, label]) => ({ key, label: String(label) })),
    sortTypes: { ...sortTypesOf(columns), ...sortTypes },
    searchConfig: { ...searchConfig, searchedText: searchedTexts(shown, searchConfig) },
    sortedValue: sortedValues(shown),
    prepareRow: prepareRow && oncePerRow(prepareRow),
    printColumns: descriptorsFor('print', columns),
    exportColumns: descriptorsFor('workbook', columns),
    ...listTable(definition),
  }
  moduleConfigs[definition.name] = config
}
