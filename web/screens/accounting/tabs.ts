/** The tabs of the accounting screen. */
import { firstRecordMessage, type TabSpec, type Workspace } from '../../frame/index.ts'
import { erpModules } from '../../shell/modules.ts'
import { renderFiscalManagementTab } from '../fiscal/tab.ts'
import { VIEW_KEYS } from '../trade/vouchers/kinds.ts'
import './lists/index.ts'
import type { AccountingTab } from './changes.ts'
import { renderGeneralLedgerTab } from './reports/generalLedger.ts'
import { renderTrialBalanceTab } from './reports/trialBalance.ts'

const TABS: readonly (TabSpec & { key: AccountingTab })[] = [
  {
    key: 'entries',
    label: 'قيود اليومية العامة',
    rights: ['accounting.journal.view'],
    list: 'journal_entries',
    path: 'journal-entries',
    isOfYear: true,
    empty: () =>
      firstRecordMessage(
        'لا توجد قيود يومية مسجلة بعد',
        'يمكنك تسجيل قيود اليومية العامة اليدوية والتسويات المحاسبية المتوازنة بكل سهولة.',
        { text: 'إنشاء أول قيد يومية', call: 'openAddJournalEntryModal' },
      ),
    failure: 'خطأ في تحميل قيود اليومية:',
  },
  {
    key: 'opening',
    label: 'القيود الافتتاحية',
    rights: ['accounting.journal.view'],
    list: 'opening_journal_entries',
    path: 'opening-entries',
    isOfYear: true,
    empty: () =>
      firstRecordMessage(
        'لا توجد قيود افتتاحية مسجلة بعد',
        'القيود الافتتاحية تتيح إدخال الأرصدة الافتتاحية المعتمدة لحسابات الأصول والخصوم وحقوق الملكية عند بدء النشاط أو في بداية سنة مالية جديدة.',
        { text: 'إنشاء قيد أرصدة افتتاحية', call: 'openAddOpeningJournalEntryModal' },
      ),
    failure: 'خطأ في تحميل القيود الافتتاحية:',
  },
  {
    key: 'adjustments',
    label: 'قيود التسوية',
    rights: ['accounting.journal.view'],
    list: 'adjustment_journal_entries',
    path: 'adjustment-entries',
    isOfYear: true,
    empty: () =>
      firstRecordMessage(
        'لا توجد قيود تسوية مسجلة',
        'قيود التسوية مخصصة للمستحقات، المقدمات، إهلاك الأصول، التسويات الجردية، وتصحيح الأخطاء المحاسبية في الفترات المحاسبية.',
        { text: 'إنشاء قيد تسوية جديد', call: 'openAddAdjustmentJournalEntryModal' },
      ),
    failure: 'خطأ في تحميل قيود التسوية:',
  },
  {
    key: 'fiscal',
    label: 'السنوات والفترات المالية',
    rights: ['accounting.account.view', 'accounting.journal.view'],
    draw: renderFiscalManagementTab,
  },
  {
    key: 'payments',
    label: 'سندات القبض والصرف',
    rights: VIEW_KEYS,
    list: 'payments',
    path: 'payments',
    isOfYear: true,
    empty: () =>
      firstRecordMessage(
        'لا توجد سندات قبض أو صرف مسجلة',
        'سندات القبض والصرف تضمن توثيق النقدية وتحديث أرصدة العملاء والموردين بدقة.',
        { text: 'سند قبض عميل', icon: 'money', call: 'openAddCustomerReceiptModal' },
        { text: 'سند صرف مورد', icon: 'money', call: 'openAddSupplierPaymentModal' },
        { text: 'سجل المصروفات', icon: 'document', call: 'openExpenses' },
      ),
    failure: 'خطأ في تحميل السندات:',
  },
  {
    key: 'accounts',
    label: 'دليل الحسابات',
    rights: ['accounting.account.view'],
    list: 'accounts',
    path: 'chart-of-accounts',
    empty: () =>
      firstRecordMessage(
        'دليل الحسابات فارغ',
        'قم بتهيئة شجرة الحسابات المالية لإدارة الأصول والخصوم والإيرادات والمصروفات.',
        { text: 'دمج وتوليد الدليل الموحد', icon: 'merge', call: 'openMergeAccountsModal' },
        { text: 'إضافة حساب يدوي', call: 'openAddAccountModal' },
      ),
    failure: 'خطأ في تحميل دليل الحسابات:',
  },
  {
    key: 'ledger',
    label: 'دفتر الأستاذ العام',
    rights: ['accounting.report.view', 'accounting.account.view'],
    draw: drawLedger,
  },
  {
    key: 'trial',
    label: 'ميزان المراجعة',
    rights: ['accounting.report.view'],
    draw: renderTrialBalanceTab,
  },
  {
    key: 'expenses',
    rights: ['accounting.journal.view'],
    list: 'expenses',
    path: 'expenses',
    isOfYear: true,
    empty: () =>
      firstRecordMessage(
        'لا توجد مصروفات مسجلة',
        'سجل مصروفات الإيجار، المرافق، الرواتب، والنثريات لحساب الأرباح بدقة.',
        { text: 'تسجيل مصروف جديد', call: 'openAddExpenseModal' },
      ),
    failure: 'خطأ في تحميل المصروفات:',
  },
]

export const WORKSPACE = {
  area: 'accounting-tab-content',
  switchTab: 'switchAccTab',
  tabs: TABS,
} satisfies Workspace

/** Opens the requested account only once. After that, the ledger keeps the account that the user chooses. */
function drawLedger(view: HTMLElement, { accountId }: { accountId?: string } = {}): Promise<void> {
  const target = accountId ?? erpModules._targetGlAccountId ?? undefined
  erpModules._targetGlAccountId = null
  return renderGeneralLedgerTab(view, target)
}
