/** Dialogs that add a fiscal year, edit one, or divide one into other periods. */
import type { DateRange } from '../../../core/dates.ts'
import type { GenerationResult } from '../../../src/ledger/fiscal/generation.ts'
import type { PeriodDraft } from '../../../src/ledger/fiscal/split.ts'
import type { YearWithPeriods } from '../../../src/ledger/fiscal/years.ts'
import {
  type Answer,
  askToConfirm,
  bidi,
  callApi,
  changesTo,
  type Html,
  html,
  inputField,
  isEntered,
  latest,
  openForm,
  readFields,
  refusedField,
  render,
  selectField,
  selectOptions,
  showToast,
} from '../../kit/index.ts'
import { addMembers } from '../../shell/modules.ts'
import { type EffectiveFiscalYear, withRight } from '../../shell/session.ts'
import { openFiscalTab, yearsChanged } from './changes.ts'
import { rangeOf } from './display.ts'
import { setManualPeriodOverride, setSelectedFiscalAndPeriod } from './model.ts'
import { contains, formatFrequencyLabel, getLocalTodayDate } from './rules.ts'
import { defaultYearFields, suggestYear, twelveMonths } from './suggestion.ts'
import { loadYears } from './validation.ts'

export interface YearFields {
  name: string
  start_date: string
  end_date: string
  period_frequency: string
}

const FREQUENCIES = [
  { id: 'MONTHLY', name: 'شهرياً (Monthly) — 12 فترة محاسبية' },
  { id: 'QUARTERLY', name: 'ربع سنوي (Quarterly) — 4 فترات محاسبية (كل 3 أشهر)' },
  { id: 'SEMIANNUAL', name: 'نصف سنوي (Semiannual) — فترتان محاسبيتان (كل 6 أشهر)' },
  { id: 'ANNUAL', name: 'سنوي (Annual) — فترة محاسبية واحدة شاملة' },
]

const frequencyField = (stored: string, label = 'نظام تقسيم الفترات المحاسبية'): Html =>
  selectField({
    id: 'period_frequency',
    label,
    required: true,
    wide: true,
    options: selectOptions(FREQUENCIES, { stored: stored.toUpperCase() || 'MONTHLY' }),
  })

export const yearFields = (
  { name, start_date, end_date, period_frequency }: YearFields,
  nameHint?: string,
): Html =>
  html`${inputField({
    id: 'name',
    label: 'اسم / مسمى السنة المالية',
    hint: nameHint,
    required: true,
    wide: true,
    value: name,
    more: html`placeholder="مثال: ${name}"`,
  })}
    ${inputField({ id: 'start_date', label: 'تاريخ البداية', type: 'date', required: true, value: start_date })}
    ${inputField({ id: 'end_date', label: 'تاريخ النهاية', type: 'date', required: true, value: end_date })}
    ${frequencyField(period_frequency)}`

/** Only the server computes how a year is divided into periods. */
export const previewPeriods = ({
  start_date,
  end_date,
  period_frequency: frequency,
}: YearFields): Promise<Answer<PeriodDraft[]>> =>
  callApi('POST', 'tenant/fiscal-years/preview-periods', { start_date, end_date, frequency })

/**
 * Asks for confirmation if a year is longer than twelve months. Once its last months contain an entry, it can
 * no longer be shortened, and the next year cannot be added.
 */
export async function confirmLength({ start_date, end_date }: DateRange): Promise<boolean> {
  return end_date <= twelveMonths(start_date).end_date || askToConfirm(LONG_YEAR)
}

const LONG_YEAR =
  'هذه السنة المالية أطول من اثني عشر شهراً، ولا يمكن إضافة السنة التالية قبل نهايتها، ولا تقصيرها بعد تسجيل أول قيد في أيامها الزائدة. لتسجيل مستندات السنة التالية أضف سنة مالية جديدة. هل تريد حفظها بهذا الطول؟'

const tooLong = () => refusedField('end_date', 'يرجى مراجعة تاريخ نهاية السنة المالية.')

const isReversed = ({ start_date, end_date }: YearFields): boolean => start_date > end_date

interface NewYear extends YearFields {
  auto_generate_periods: boolean
  is_active: boolean
}

/** Dialog for a new year, with the given dates or those of the next one. The caller has to refresh the page. */
export async function addFiscalYear(missing?: DateRange): Promise<YearWithPeriods | undefined> {
  const { note, ...year }: YearFields & { note?: string } = missing
    ? defaultYearFields(missing)
    : suggestYear(await knownYears(), getLocalTodayDate())
  const added = await openForm<NewYear, YearWithPeriods>({
    title: 'إضافة سنة مالية جديدة (New Fiscal Year)',
    icon: 'plus',
    note,
    body: html`<div class="form-grid">${yearFields(year)}</div>
      <p class="fiscal-preview" role="status">جاري معاينة الفترات الناتجة...</p>
      ${checkBox({
        name: 'auto_generate_periods',
        label: 'توليد الفترات المحاسبية تلقائياً وفق النظام المختار',
        hint: 'يتم إنشاء الفترات تلقائياً بدقة وفق التقويم الميلادي وعدد أيام كل شهر والسنوات الكبيسة، ويمكنك تعديل أي فترة بعد الحفظ.',
        isChecked: true,
      })}
      ${checkBox({ name: 'is_active', label: 'تعيين هذه السنة كسنة نشطة افتراضية', isChecked: holdsToday(year) })}`,
    submit: { label: 'حفظ السنة المالية', busy: 'جاري الحفظ...' },
    onOpen: (form) => {
      form.addEventListener('change', ({ target }) => {
        if ((target as HTMLInputElement).type === 'date') preselectActive(form)
        void showPreview(form)
      })
      void showPreview(form)
    },
    onSubmit: async (fields) => {
      if (isReversed(fields))
        return refusedField('end_date', 'تاريخ بداية السنة المالية يجب أن يسبق تاريخ النهاية.')
      return (await confirmLength(fields)) ? callApi('POST', 'tenant/fiscal-years', fields) : tooLong()
    },
    done: 'تم إنشاء السنة المالية بنجاح.',
  })
  return added?.data
}

export async function openAddFiscalYearModal(): Promise<void> {
  const added = await addFiscalYear()
  if (!added) return
  const { id, is_active } = added
  if (!is_active) return yearsChanged()
  setManualPeriodOverride()
  setSelectedFiscalAndPeriod(id)
  await yearsChanged(id)
}

const holdsToday = (year: YearFields): boolean => contains(year, getLocalTodayDate())

/**
 * Preselects activating the year only if it contains today, because that affects the whole company. The user's own
 * choice stays.
 */
function preselectActive(form: HTMLFormElement): void {
  const box = form.elements.namedItem('is_active') as HTMLInputElement
  if (!isEntered(box)) box.checked = holdsToday(readFields<YearFields>(form))
}

/** Loaded here, because the dialog can be opened before the tab has listed the years. */
async function knownYears(): Promise<readonly EffectiveFiscalYear[]> {
  const answer = await loadYears()
  return answer.ok ? answer.data : []
}

/** Shows how many periods the year would get, and which one contains today. */
async function showPreview(form: HTMLFormElement): Promise<void> {
  const line = form.querySelector('.fiscal-preview') as HTMLElement
  const isLatest = latest(line)
  const year = readFields<YearFields>(form)
  const isWrong = !year.start_date || !year.end_date || isReversed(year)
  line.classList.toggle('text-danger', isWrong)
  if (isWrong) return render(line, html`يرجى التأكد من أن تاريخ البداية يسبق تاريخ النهاية.`)

  const answer = await previewPeriods(year)
  if (isLatest())
    render(line, answer.ok ? previewText(answer.data, year) : html`جاهز لتوليد الفترات عند الحفظ.`)
}

function previewText(periods: readonly PeriodDraft[], { period_frequency }: YearFields): Html {
  const today = getLocalTodayDate()
  const current = periods.find((period) => contains(period, today))
  return html`<strong>معاينة تلقائية:</strong> سيتم إنشاء ${periods.length} فترة محاسبية (${formatFrequencyLabel(period_frequency)})
    ${current && html`<br>الفترة الموافقة لتاريخ اليوم (<bdi>${today}</bdi>): <strong>${current.name}</strong>`}`
}

/** Loads the current data, because the tab may be outdated. */
async function loadYear(yearId: string): Promise<EffectiveFiscalYear | undefined> {
  const answer = await loadYears()
  const year = answer.ok ? answer.data.find(({ id }) => id === yearId) : undefined
  if (!year) showToast(answer.ok ? 'السنة المالية غير موجودة.' : answer.message, 'error')
  return year
}

export async function openEditFiscalYearModal(yearId: string): Promise<void> {
  const year = await loadYear(yearId)
  if (!year) return
  if (year.is_closed) return showToast('لا يمكن تعديل سنة مالية مغلقة.', 'warning')
  const saved = await openForm<YearFields & { regenerate_periods: boolean }, YearWithPeriods>({
    title: 'تعديل بيانات السنة المالية',
    icon: 'edit',
    body: html`<div class="form-grid">${yearFields(year)}</div>
      ${checkBox({
        name: 'regenerate_periods',
        label: 'إعادة توليد وتحديث الفترات المحاسبية وفق التواريخ والنظام الجديد',
        hint: 'يتم الحفاظ تلقائياً على أي فترة تحتوي على قيود يومية مسجلة دون التأثير عليها.',
      })}`,
    submit: { label: 'حفظ التعديلات', busy: 'جاري الحفظ...' },
    onSubmit: async (fields, drawn) => {
      if (isReversed(fields)) return refusedField('end_date', 'تاريخ البداية يجب أن يسبق تاريخ النهاية.')
      const { start_date, end_date } = fields
      const isMoved = start_date !== year.start_date || end_date !== year.end_date
      if (isMoved && !(await confirmLength(fields))) return tooLong()
      return callApi('PUT', `tenant/fiscal-years/${yearId}`, changesTo(year, drawn, fields))
    },
    done: 'تم تحديث بيانات السنة المالية بنجاح.',
  })
  if (saved) await yearsChanged()
}

export async function openRegeneratePeriodsModal(yearId: string): Promise<void> {
  const year = await loadYear(yearId)
  if (!year) return
  const divided = await openForm<{ period_frequency: string }, GenerationResult>({
    title: 'إعادة تقسيم الفترات المحاسبية',
    icon: 'calendar',
    size: 'modal-sm',
    body: html`<p>السنة المالية: <strong>${year.name}</strong> (${rangeOf(year)})</p>
      ${frequencyField(year.period_frequency, 'اختر نظام التقسيم الجديد')}
      <p class="field-hint">أي فترة بها قيود يومية مسجلة تظل محمية ولا تتأثر أثناء إعادة التقسيم.</p>`,
    submit: { label: 'تطبيق التقسيم', busy: 'جارٍ التقسيم...' },
    onSubmit: ({ period_frequency: frequency }) =>
      callApi('POST', `tenant/fiscal-years/${yearId}/generate-periods`, { frequency }),
  })
  if (!divided) return
  showToast(divided.message || 'تم إعادة تقسيم الفترات المحاسبية بنجاح.', 'success')
  await openFiscalTab(yearId)
}

interface CheckBox {
  name: string
  label: string
  hint?: string
  isChecked?: boolean
}

const checkBox = ({ name, label, hint, isChecked }: CheckBox): Html =>
  html`<div class="field"><label class="check"><input type="checkbox" name="${name}" ${isChecked && html`checked`}
    >${label}</label>${hint && html`<p class="field-hint">${bidi(hint)}</p>`}</div>`

export const members = addMembers(
  withRight('accounting.journal.create', { openAddFiscalYearModal, openRegeneratePeriodsModal }),
  withRight('accounting.journal.edit', { openEditFiscalYearModal }),
)
