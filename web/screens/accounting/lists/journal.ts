/** The lists of journal entries: daily journal, opening balances and adjustments. */
import type { ListedEntry } from '../../../../src/ledger/journal/queries.ts'
import {
  type Column,
  defineList,
  headerButton,
  type ListDefinition,
  type RowAction,
  textWithNote,
} from '../../../frame/index.ts'
import { act, type Html, html, icon, showToast } from '../../../kit/index.ts'

const ENTRIES = {
  sortDefaultField: 'date',
  sortDefaultDir: 'desc',
  sortFields: {
    date: 'التاريخ',
    entry_number: 'رقم القيد',
    description: 'البيان',
    total_debit: 'إجمالي المدين',
    total_credit: 'إجمالي الدائن',
    status: 'الحالة',
  },
} as const

const DATE: Column<ListedEntry> = { key: 'date', label: 'التاريخ', type: 'date' }
const TOTALS: readonly Column<ListedEntry>[] = [
  { key: 'total_debit', label: 'إجمالي المدين', type: 'money', total: true, look: 'strong' },
  { key: 'total_credit', label: 'إجمالي الدائن', type: 'money', total: true, look: 'strong' },
]

defineList<ListedEntry>({
  ...ENTRIES,
  name: 'journal_entries',
  searchPlaceholder: 'ابحث برقم القيد أو البيان...',
  searchConfig: { nameFields: ['description'], codeFields: ['entry_number'] },
  printTitle: 'سجل قيود اليومية',
  printSubtitle: 'دفتر القيود اليومية العامة للأستاذ',
  outputRights: { export: 'accounting.journal.export', print: 'accounting.journal.print' },
  filenamePrefix: 'قيود_اليومية',
  columns: [
    { key: 'entry_number', label: 'رقم القيد', type: 'code', look: 'strong' },
    DATE,
    { key: 'description', label: 'البيان', empty: '' },
    ...TOTALS,
    {
      key: 'status',
      label: 'الحالة',
      words: {
        POSTED: { text: 'مرحل', tone: 'success' },
        CANCELLED: { text: 'ملغي', tone: 'quiet' },
        other: { text: 'مسودة', tone: 'warning' },
      },
    },
  ],
  actions: (entry) => actionsOf(entry, true),
  nothingFound: 'لا توجد قيود تطابق بحثك عن',
})

/** Lists of opening entries and adjustments also show fiscal year, period and notes. */
function defineDatedList({
  numberLabel,
  descriptionLabel,
  noDescription,
  ...differences
}: Pick<
  ListDefinition<ListedEntry>,
  | 'name'
  | 'searchPlaceholder'
  | 'printTitle'
  | 'printSubtitle'
  | 'filenamePrefix'
  | 'extraHeaderButtons'
  | 'nothingFound'
> & { numberLabel: string; descriptionLabel: string; noDescription: string }): void {
  defineList<ListedEntry>({
    ...ENTRIES,
    ...differences,
    outputRights: null,
    searchConfig: { nameFields: ['description', 'notes'], codeFields: ['entry_number'] },
    columns: [
      {
        key: 'entry_number',
        label: { table: numberLabel, print: 'رقم القيد', workbook: 'رقم القيد' },
        type: 'code',
        look: 'strong',
      },
      DATE,
      {
        key: 'fiscal_year_name',
        label: { table: 'السنة والفترة المحاسبية', workbook: 'السنة المالية' },
        empty: '-',
        cell: ({ fiscal_year_name, period_name }) => textWithNote(fiscal_year_name, period_name),
      },
      { key: 'period_name', label: { workbook: 'الفترة المحاسبية' }, empty: '-' },
      {
        key: 'description',
        label: { table: descriptionLabel, print: 'البيان', workbook: 'البيان' },
        cell: ({ description, notes }) => textWithNote(description || noDescription, notes),
      },
      { key: 'notes', label: { workbook: 'الملاحظات' }, empty: '-' },
      ...TOTALS,
      {
        key: 'status',
        label: 'الحالة',
        words: {
          POSTED: { table: 'مرحل للأستاذ ✓', print: 'مرحل', workbook: 'مرحل ومقيد', tone: 'success' },
          CANCELLED: { text: 'ملغي ومسترجع', print: 'ملغي', tone: 'quiet' },
          other: {
            table: 'مسودة (0 أثر مالي)',
            print: 'مسودة',
            workbook: 'مسودة غير مرحلة',
            tone: 'warning',
          },
        },
      },
    ],
    actions: (entry) => actionsOf(entry, false),
  })
}

defineDatedList({
  name: 'opening_journal_entries',
  searchPlaceholder: 'ابحث برقم القيد الافتتاحي أو البيان أو الملاحظات...',
  printTitle: 'سجل القيود الافتتاحية',
  printSubtitle: 'الأرصدة الافتتاحية المعتمدة للمؤسسة',
  filenamePrefix: 'القيود_الافتتاحية',
  extraHeaderButtons: () => headerButton('قيد افتتاحي جديد', 'openAddOpeningJournalEntryModal'),
  numberLabel: 'رقم القيد الافتتاحي',
  descriptionLabel: 'البيان والملاحظات',
  noDescription: 'قيد أرصدة افتتاحية',
  nothingFound: 'لا توجد قيود افتتاحية تطابق بحثك عن',
})

defineDatedList({
  name: 'adjustment_journal_entries',
  searchPlaceholder: 'ابحث برقم قيد التسوية أو البيان أو الملاحظات...',
  printTitle: 'سجل قيود التسوية',
  printSubtitle: 'قيود التسويات الجردية والختامية وتعديل الفترات المالية',
  filenamePrefix: 'قيود_التسوية',
  extraHeaderButtons: () => headerButton('قيد تسوية جديد', 'openAddAdjustmentJournalEntryModal'),
  numberLabel: 'رقم قيد التسوية',
  descriptionLabel: 'البيان والغرض من التسوية',
  noDescription: 'قيد تسوية',
  nothingFound: 'لا توجد قيود تسوية تطابق بحثك عن',
})

/** The actions for an entry. Drafts can be edited only in the daily journal. */
function actionsOf(
  { id, entry_number, status }: ListedEntry,
  isDaily: boolean,
): (RowAction | Html | false)[] {
  const view: RowAction = { text: 'عرض', icon: 'view', call: 'openViewJournalEntryModal', args: [id] }
  if (status === 'DRAFT')
    return [
      view,
      isDaily && { text: 'تعديل', icon: 'edit', call: 'openEditJournalEntryModal', args: [id] },
      {
        text: isDaily ? 'ترحيل' : 'ترحيل للأستاذ',
        tone: 'primary',
        call: 'postJournalEntry',
        args: [id, entry_number],
      },
      {
        text: 'حذف',
        icon: 'delete',
        tone: 'danger',
        call: 'handleDeleteDraftJournalEntry',
        args: [id, entry_number],
      },
    ]
  if (status === 'POSTED')
    return [
      view,
      isDaily && lockedEdit(),
      { text: 'إلغاء وعكس', icon: 'undo', tone: 'danger', call: 'cancelJournalEntry', args: [id] },
    ]
  return [view, CANCELLED]
}

const CANCELLED = html`<span class="text-soft">ملغي</span>`

const explainLock = () =>
  showToast(
    'لا يمكن تعديل القيود المحاسبية بعد ترحيلها. طبقاً للمعايير، يجب عكس القيد أو إجراء قيد تسوية.',
    'warning',
  )

/** Takes the place of the edit button on posted entries and explains why they cannot be edited. */
const lockedEdit = (): Html => html`<button type="button" class="btn btn-sm btn-quiet text-soft" title="تعديل"
  aria-label="تعديل" ${act('click', explainLock)}>${icon('lock')}</button>`
