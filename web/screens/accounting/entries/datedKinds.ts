/** Differences between opening and adjustment entries: their texts, and the rules for year, period and date. */
import { contains, type DateRange } from '../../../../core/dates.ts'
import type { FiscalYear } from '../../../../src/ledger/fiscal/context.ts'
import type { AccountingPeriod } from '../../../../src/ledger/fiscal/periods.ts'
import type { EntryWithLines } from '../../../../src/ledger/journal/queries.ts'
import type { JournalEntry } from '../../../../src/ledger/journal/writer.ts'
import { getDeviceTimezone, getLocalDateString, getLocalToday } from '../../../engines/index.ts'
import {
  callApi,
  type Heading,
  type Html,
  isApprovalRequired,
  notice,
  selectField,
  selectOptions,
} from '../../../kit/index.ts'
import { hasPermission } from '../../../shell/session.ts'
import { rangeText } from '../../fiscal/display.ts'
import type { AccountingMutation, AccountingTab } from '../changes.ts'
import { loadEntry, passwordField } from './entry.ts'
import { ENTRY_WORDS, type LineWords } from './lines.ts'

export interface DatedKind extends Heading {
  path: 'opening-entries' | 'adjustment-entries'
  tab: AccountingTab
  mutation: AccountingMutation
  /** The name of the entry within a sentence. */
  name: string
  lines: LineWords
  labels: { date: string; description: string; descriptionHint: string; notes: string; notesHint: string }
  /** Precedes the dates of the period in the hint. */
  within: string
  description: string
  /** The hint at the end of the form. */
  advice: string
  saveDraft: string
  posted: string
  saved: string

  today(): string
  /** The year selected at first. `years` is ordered latest first. */
  chooseYear(years: readonly FiscalYear[], today: string): FiscalYear | undefined
  choosePeriod(periods: readonly AccountingPeriod[], day: string): AccountingPeriod | undefined
  initialDay(range: DateRange, today: string): string
  /** The date after another period has been chosen. */
  moveDay(day: string, range: DateRange, today: string): string
  /** Whether the date moves to today if possible, and the year follows any date that is entered. */
  followsToday: boolean
  periodText(period: AccountingPeriod): string
  notice(period: AccountingPeriod, today: string, chosen?: string): Notice

  /** Additional fields after the description. */
  moreFields?: Html
  /** The field for a manager's approval, shown if the period is closed. */
  approval?: () => Html
  notesOf?(category: string, notes: string): string
  /** The reversed entry that the new one corrects, if there is one. Its lines are prefilled. */
  correctedEntry?(): Promise<EntryWithLines | undefined>
}

export interface Notice {
  tone: 'info' | 'success' | 'warning' | 'danger'
  title: string
  text: string
}

const ofStatus = <T>({ status }: AccountingPeriod, words: { open: T; CLOSED: T; LOCKED: T }): T =>
  status === 'OPEN' ? words.open : words[status]

const holding = (day: string) => (range: DateRange) => contains(range, day)

const usableYear = (years: readonly FiscalYear[]): FiscalYear | undefined =>
  years.find(({ is_active }) => is_active) ?? years.find(({ is_closed }) => !is_closed) ?? years[0]

export const OPENING: DatedKind = {
  path: 'opening-entries',
  tab: 'opening',
  mutation: 'opening-entry',
  name: 'القيد الافتتاحي',
  title: 'تسجيل قيد أرصدة افتتاحية (Opening Journal Entry)',
  icon: 'plus',
  note: 'إثبات الأرصدة الافتتاحية المعتمدة لحسابات الأصول والالتزامات وحقوق الملكية',
  lines: {
    account: 'الحساب المالي (حساب فرعي تفصيلي)',
    memo: 'ملاحظات البند',
    memoHint: 'رصيد افتتاحي...',
    add: 'إضافة حساب آخر للقيد الافتتاحي',
    noAmounts: 'أدخل مبالغ الأرصدة الافتتاحية',
    balanced: '✓ القيد الافتتاحي متوازن بدقة (المدين == الدائن)',
    off: '✗ غير متوازن (فارق التوازن:',
    ofGoods:
      'سندات المخازن تقيّد على حسابات المخزون بنفسها. لا تُدرج هنا سطور المخزون ولا قيمتها في رأس المال، وإلا سُجّلت البضاعة مرتين: تُدخل البضاعة بسندات إضافة مخزنية.',
  },
  labels: {
    date: 'تاريخ القيد الافتتاحي',
    description: 'البيان / شرح القيد الافتتاحي',
    descriptionHint: '',
    notes: 'رقم المرجع / ملاحظات التوثيق',
    notesHint: 'مثال: محضر جرد معتمد / مركز مالي مراجع',
  },
  within: 'ضمن نطاق الفترة',
  description: 'الأرصدة الافتتاحية للمؤسسة لبداية النشاط',
  advice: 'حفظ المسودة يتيح مراجعة البيانات لاحقاً ولا يؤثر على القوائم المالية حتى ترحيل القيد.',
  saveDraft: 'حفظ كمسودة (0 أثر مالي)',
  posted: 'تم حفظ وترحيل القيد الافتتاحي للأستاذ العام بنجاح.',
  saved: 'تم حفظ مسودة القيد الافتتاحي بنجاح (بدون أثر مالي).',

  correctedEntry: reversedOpening,

  // By the clock of this device, because a user enters opening balances on the local day.
  today: () => getLocalDateString(undefined, getDeviceTimezone()),
  chooseYear: (years, today) => years.find(holding(today)) ?? usableYear(years),
  choosePeriod: (periods, day) =>
    periods.find(holding(day)) ?? periods.find(({ period_number }) => period_number === 1) ?? periods[0],
  initialDay: (range, today) => (contains(range, today) ? today : range.start_date),
  moveDay: (day, range, today) => [today, day].find((one) => contains(range, one)) ?? range.start_date,
  followsToday: true,
  periodText: (period) => {
    const status = ofStatus(period, { open: 'مفتوحة ✓', CLOSED: 'مغلقة 🔒', LOCKED: 'مقفلة نهائياً 🚫' })
    const first = period.period_number === 1 ? ' [فترة بداية السنة / أرصدة افتتاحية]' : ''
    return `${period.name}${first} (${status})`
  },
  notice: (period, today, chosen = today) => {
    const { name, start_date, end_date } = period
    const ifToday = (text: string) => (contains(period, today) ? text : '')
    const todayIs = `تاريخ اليوم (${today}) يقع ضمن هذه الفترة وهي`
    return ofStatus<Notice>(period, {
      open: {
        tone: 'info',
        title: `فترة محاسبية مفتوحة (${name})`,
        text: `الأرصدة الافتتاحية تسجل في نطاق الفترة (${start_date} إلى ${end_date})${chosen === today ? ifToday(` — تم ضبط القيد تلقائياً على تاريخ اليوم (${today})`) : ''}.`,
      },
      CLOSED: {
        tone: 'warning',
        title: `تنبيه: الفترة مغلقة (${name})`,
        text: `${ifToday(`${todayIs} مغلقة. `)}يتطلب ترحيل القيد الافتتاحي صلاحيات إدارية عليا أو إعادة فتح الفترة.`,
      },
      LOCKED: {
        tone: 'danger',
        title: `تنبيه: الفترة مقفلة نهائياً (${name})`,
        text: `${ifToday(`${todayIs} مقفلة نهائياً. `)}لا يمكن ترحيل قيود افتتاحية إلى فترة مقفلة.`,
      },
    })
  },
}

/**
 * The last reversed opening entry that has not been replaced yet. Its lines are prefilled, so that the user
 * only corrects the mistake.
 */
async function reversedOpening(): Promise<EntryWithLines | undefined> {
  if (!hasPermission('accounting.journal.view')) return undefined
  const answer = await callApi<readonly JournalEntry[]>('GET', 'tenant/opening-entries')
  const entries = answer.ok ? answer.data : []
  const [last] = entries
    .filter(({ status }) => status === 'CANCELLED')
    .toSorted((a, b) => String(b.cancelled_at).localeCompare(String(a.cancelled_at)))
  const isReplaced = entries.some((one) => one !== last && one.created_at >= String(last?.cancelled_at))
  return last && !isReplaced ? loadEntry(last.id) : undefined
}

const CATEGORIES = [
  'مستحقات (Accruals - مصروف/إيراد مستحق)',
  'مقدمات (Prepayments - مصروف/إيراد مقدم)',
  'إهلاك أصول ثابتة (Depreciation)',
  'تسوية جردية ومخزنية (Inventory Reconciliation)',
  'تصحيح خطأ محاسبي (Correction of Errors)',
  'إعادة تبويب وتصنيف (Reclassification)',
  'تسويات مالية أخرى (Other Adjustments)',
].map((name) => ({ id: name, name }))

export const ADJUSTMENT: DatedKind = {
  path: 'adjustment-entries',
  tab: 'adjustments',
  mutation: 'adjustment-entry',
  name: 'قيد التسوية',
  title: 'تسجيل قيد تسوية محاسبية (Adjustment Journal Entry)',
  icon: 'plus',
  note: 'تسوية الإيرادات والمصروفات المستحقة والمقدمة، إهلاك الأصول، وتسويات الجرد',
  lines: {
    ...ENTRY_WORDS,
    add: 'إضافة طرف تسوية آخر',
    noAmounts: 'أدخل مبالغ طرفي التسوية',
    balanced: '✓ قيد التسوية متوازن بدقة (المدين == الدائن)',
    off: '✗ غير متوازن (فارق التوازن:',
  },
  labels: {
    date: 'تاريخ قيد التسوية',
    description: 'البيان / الغرض من التسوية',
    descriptionHint: 'مثال: إثبات إهلاك الأصول الثابتة للربع الأول أو تسوية إيجار مقدم...',
    notes: 'رقم المرجع / المستند المؤيد',
    notesHint: 'رقم مذكرة التسوية أو تقرير الجرد...',
  },
  within: 'ضمن الفترة',
  description: '',
  advice: 'قيود التسوية تقيد بالأستاذ العام وتحدث ميزان المراجعة وقائمة الدخل مباشرة.',
  saveDraft: 'حفظ كمسودة',
  posted: 'تم حفظ وترحيل قيد التسوية للأستاذ العام بنجاح.',
  saved: 'تم حفظ مسودة قيد التسوية بنجاح (بدون أثر مالي).',

  today: getLocalToday,
  chooseYear: usableYear,
  choosePeriod: (periods, day) =>
    periods.find((period) => period.status === 'OPEN' && contains(period, day)) ??
    periods.find(holding(day)) ??
    periods.find(({ status }) => status === 'OPEN') ??
    periods[0],
  initialDay: ({ start_date, end_date }, today) => [start_date, today, end_date].sort()[1] as string,
  moveDay: (day, range) => (contains(range, day) ? day : range.end_date),
  followsToday: false,
  periodText: (period) => {
    const status = ofStatus(period, { open: 'مفتوحة ✓', CLOSED: 'مغلقة 🔒', LOCKED: 'مقفلة 🚫' })
    return `${period.name} (${rangeText(period)}) [${status}]`
  },
  notice: (period) =>
    ofStatus<Notice>(period, {
      open: {
        tone: 'success',
        title: `فترة محاسبية مفتوحة (${period.name})`,
        text: 'جاهزة للتسويات والترحيل للأستاذ العام.',
      },
      CLOSED: {
        tone: 'warning',
        title: `فترة مغلقة (${period.name})`,
        // Approval is possible only if the company has protection enabled.
        text: isApprovalRequired()
          ? 'يتطلب الترحيل إدخال كلمة مرور اعتماد المدير أدناه.'
          : 'لا يمكن الترحيل إليها إلا بعد إعادة فتحها من «السنوات والفترات المالية».',
      },
      LOCKED: {
        tone: 'danger',
        title: `فترة مقفلة نهائياً (${period.name})`,
        text: 'لا يمكن ترحيل قيود تسوية إلى فترة مقفلة.',
      },
    }),

  moreFields: selectField({
    id: 'category',
    label: 'تصنيف قيد التسوية',
    required: true,
    options: selectOptions(CATEGORIES, { stored: CATEGORIES[0]?.id }),
  }),
  approval: () =>
    notice(
      'danger',
      'lock',
      passwordField(
        'إذن المدير للترحيل في الفترات المغلقة (إذا كانت الفترة المحددة مغلقة)',
        'أدخل كلمة مرور المدير في حال الترحيل لفترة مغلقة...',
      ),
    ),
  notesOf: (category, notes) => `[تصنيف التسوية: ${category}] ${notes}`.trim(),
}
