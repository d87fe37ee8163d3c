import { isVoid } from '../../../../core/invoiceStates.ts'
import type { ListedExpense } from '../../../../src/trading/expenses.ts'
import { badge, defineList, headerButton } from '../../../frame/index.ts'

defineList<ListedExpense>({
  name: 'expenses',
  searchPlaceholder: 'ابحث برقم السند أو التصنيف...',
  searchConfig: { nameFields: ['description', 'category'], codeFields: ['expense_number'] },
  sortDefaultField: 'date',
  sortDefaultDir: 'desc',
  sortFields: {
    date: 'التاريخ',
    expense_number: 'رقم السند',
    category: 'التصنيف',
    amount: 'المبلغ',
    payment_method: 'طريقة السداد',
  },
  printTitle: 'سجل سندات المصروفات',
  printSubtitle: 'سندات المصروفات التشغيلية والمبالغ المسددة',
  outputRights: null,
  filenamePrefix: 'سندات_المصروفات',
  extraHeaderButtons: () => headerButton('تسجيل مصروف', 'openAddExpenseModal'),
  columns: [
    { key: 'expense_number', label: 'رقم السند', type: 'code', look: 'strong' },
    { key: 'date', label: 'التاريخ', type: 'date' },
    { key: 'category', label: 'التصنيف', cell: ({ category }) => badge(category) },
    {
      key: 'amount',
      label: 'المبلغ',
      type: 'money',
      total: true,
      isInTotal: (expense) => !isVoid(expense),
      look: (expense) => (isVoid(expense) ? 'text-soft' : 'strong text-danger'),
    },
    { key: 'payment_method', label: 'طريقة السداد' },
    { key: 'description', label: 'البيان', empty: '-' },
    {
      key: 'status',
      label: 'الحالة',
      words: { CANCELLED: { text: 'ملغى', tone: 'quiet' }, other: { text: 'مرحل', tone: 'success' } },
    },
  ],
  actions: ({ entry_id }) => [
    entry_id !== null && {
      text: 'إلغاء وعكس',
      icon: 'undo',
      tone: 'danger',
      call: 'cancelJournalEntry',
      args: [entry_id],
    },
  ],
  nothingFound: 'لا توجد مصروفات تطابق بحثك عن',
})
