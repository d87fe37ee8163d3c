/** Setup screen for the first fiscal year and its periods. */
import type { PeriodDraft } from '../../../../src/ledger/fiscal/split.ts'
import type { FiscalYearStatus } from '../../../../src/ledger/fiscal/status.ts'
import {
  type ActEvent,
  act,
  bidi,
  callMember,
  checkFields,
  type Html,
  hasMember,
  html,
  icon,
  latest,
  notice,
  readFields,
  render,
  selectField,
  selectOptions,
  showToast,
  statusCard,
  submitWithButton,
} from '../../../kit/index.ts'
import { addMembers } from '../../../shell/modules.ts'
import { rangeText } from '../display.ts'
import { WHOM_TO_ASK } from '../missingYear.ts'
import { contains, formatArabicDeviceDateLabel, getLocalTodayDate, isUsable } from '../rules.ts'
import { calendarYear } from '../suggestion.ts'
import { confirmLength, previewPeriods, type YearFields, yearFields } from '../yearForm.ts'
import { closePast, faultOf, startingPeriod } from './rows.ts'
import { saveYear, startWorking, type YearSetup } from './saving.ts'
import { type EditedField, setupTable } from './table.ts'

interface Setup extends YearSetup {
  view: HTMLElement
  isEditing: boolean
}

let setup: Setup

/** Users who may not add a year are told whom to ask. */
export function renderFiscalYearSetupScreen(view: HTMLElement, status?: FiscalYearStatus): void {
  if (!hasMember('openAddFiscalYearModal')) {
    render(view, statusCard({ state: 'empty', title: 'لا توجد سنة مالية مهيأة بعد', text: WHOM_TO_ASK }))
    return
  }
  const unfinished = status?.effectiveFiscalYear
  begin(view, unfinished ?? calendarYear(thisYear()), unfinished)
}

const thisYear = () => getLocalTodayDate().slice(0, 4)

function begin(view: HTMLElement, year: YearFields, unfinished: Setup['unfinished']): void {
  setup = { view, unfinished, periods: [], isEditing: false, isEdited: false }
  render(view, screen(year))
  void updatePreview()
}

function resetToDeviceDate(): void {
  begin(setup.view, calendarYear(thisYear()), setup.unfinished)
  showToast(
    `تمت استعادة اقتراح السنة المالية ${thisYear()} والفترة المطابقة لتاريخ اليوم (${getLocalTodayDate()}).`,
    'info',
  )
}

const form = () => setup.view.querySelector('form') as HTMLFormElement
const place = (id: string) => setup.view.querySelector(`#${id}`) as HTMLElement
const yearNow = () => readFields<YearFields>(form())

/** Requests new periods for the entered dates. Manual changes to the previous ones are lost, and the user is told. */
async function updatePreview(): Promise<void> {
  const isLatest = latest(updatePreview)
  const year = yearNow()
  if (!year.start_date || !year.end_date) return refuse('يرجى تحديد تاريخي البداية والنهاية.')
  if (year.start_date > year.end_date)
    return refuse('تاريخ البداية يجب أن يكون مساوياً أو سابقاً لتاريخ النهاية.')
  if (setup.isEdited) showToast('أُعيد توليد الفترات المحاسبية، وألغى ذلك ما عدّلته فيها يدوياً.', 'warning')
  // The previous periods belong to other dates and must not be saved with these.
  Object.assign(setup, { periods: [], picked: undefined, isEdited: false })
  const answer = await previewPeriods(year)
  if (!isLatest() || !place('setup-periods')) return
  if (!answer.ok) {
    drawStart()
    return refuse(`خطأ في توليد المعاينة: ${answer.message}`)
  }
  setup.periods = answer.data
  drawPeriods()
}

const refuse = (reason: string) =>
  render(place('setup-periods'), html`<p class="form-error" role="alert">${bidi(reason)}</p>`)

const yearEdited = ({ target }: ActEvent<'change'>) =>
  (target as HTMLInputElement).name === 'name' ? undefined : updatePreview()

function editPeriod(index: number, field: EditedField, { currentTarget }: ActEvent<'input'>): void {
  const period = setup.periods[index]
  if (!period) return
  Object.assign(period, { [field]: (currentTarget as HTMLInputElement).value })
  setup.isEdited = true
  // Redrawing the table would remove the field in which the user is typing.
  if (field === 'status') drawPeriods()
  else drawStart()
}

function pickPeriod(index: number): void {
  setup.picked = setup.periods[index]
  drawPeriods()
}

const startChosen = ({ target }: ActEvent<'change'>) =>
  pickPeriod(Number((target as HTMLSelectElement).value))

function toggleEditing(): void {
  setup.isEditing = !setup.isEditing
  drawPeriods()
}

function closePastPeriods(): void {
  const count = closePast(setup.periods, getLocalTodayDate())
  setup.isEdited = true
  drawPeriods()
  const text = count
    ? `تم تعيين (${count}) فترة سابقة لتاريخ اليوم كفترات مغلقة.`
    : 'لا توجد فترات سابقة مفتوحة لإغلاقها.'
  showToast(text, 'info')
}

function openAllPeriods(): void {
  for (const period of setup.periods) period.status = 'OPEN'
  setup.isEdited = true
  drawPeriods()
}

async function save({ currentTarget }: ActEvent<'submit'>): Promise<void> {
  const year = yearNow()
  if (!checkFields(currentTarget as HTMLFormElement)) return
  const fault = faultOf(year, setup.periods)
  if (fault) return showToast(fault, 'warning')
  if (!(await confirmLength(year))) return
  const button = currentTarget.querySelector('[type=submit]') as HTMLButtonElement
  const answer = await submitWithButton(button, 'جاري الحفظ والتهيئة...', () => saveYear(year, setup))
  if (!answer) return
  if (!answer.ok) return showToast(answer.message, 'error')
  await startWorking(answer.data, setup)
  showToast('تم حفظ وتهيئة السنة المالية والفترات المحاسبية بنجاح.', 'success')
  await callMember('renderAccounting', setup.view)
}

const SUGGESTED = 'تم اقتراح الاسم تلقائياً استناداً إلى السنة والتاريخ المحلي للجهاز (قابل للتعديل)'

function screen(year: YearFields): Html {
  const today = getLocalTodayDate()
  return html`<form class="screen" data-stays novalidate ${act('submit', save)}>
    <header class="screen-header"><div class="fiscal-heading">
      <h1 class="screen-title">تهيئة السنة المالية والفترات المحاسبية الإلزامية</h1>
      <p class="text-soft">مرحباً بك في نظام المالية والمحاسبة — تم تحديد السنة المالية والفترة الحالية تلقائياً وفق تاريخ جهازك مع إمكانية التعديل الكامل</p>
    </div></header>
    ${notice(
      'info',
      'calendar',
      html`<p>تاريخ الجهاز الحالي: <strong>${formatArabicDeviceDateLabel(today)}</strong> (<bdi>${today}</bdi>)</p>
        <p id="setup-summary">الاقتراح التلقائي: ${year.name}</p>`,
      html`<button type="button" class="btn" ${act('click', resetToDeviceDate)}
        >ضبط تلقائي حسب تاريخ الجهاز (${thisYear()})</button>`,
    )}
    <div class="fiscal-setup">
      <section class="card card-body">
        <div class="form-grid" ${act('change', yearEdited)}>${yearFields(year, setup.unfinished ? undefined : SUGGESTED)}</div>
        <div id="setup-start">${startField([])}</div>
        <button type="submit" class="btn btn-primary">${icon('check')}حفظ التهيئة وبدء استخدام النظام المالي</button>
      </section>
      <section class="card" id="setup-periods"></section>
    </div>
  </form>`
}

function drawPeriods(): void {
  const { periods, picked, isEditing, isEdited } = setup
  const today = getLocalTodayDate()
  render(
    place('setup-periods'),
    html`<header class="card-header">
        <h2 class="card-title">معاينة وتعديل الفترات المحاسبية الناتجة
          <small class="text-soft">(${periods.length} فترة محاسبية${isEdited && ' — معدّلة يدوياً'})</small></h2>
        <button type="button" class="btn" aria-pressed="${String(isEditing)}" ${act('click', toggleEditing)}
          >${icon(isEditing ? 'check' : 'edit')}${isEditing ? 'إنهاء التعديل (معاينة)' : 'تعديل الفترات يدوياً'}</button>
      </header>
      ${(isEditing || isEdited) && tools(today, isEditing)}
      <div class="table-wrap">${setupTable({
        periods,
        starting: startingPeriod(periods, picked, today),
        today,
        isEditing,
        pick: pickPeriod,
        edit: editPeriod,
      })}</div>`,
  )
  drawStart()
}

const tools = (today: string, isEditing: boolean): Html =>
  html`<div class="toolbar">
    ${
      isEditing &&
      html`<p class="text-soft"><strong>وضع التعديل اليدوي مفعل:</strong> يمكنك تعديل أسماء وتواريخ وحالات الفترات أدناه بحرية.</p>
        <button type="button" class="btn btn-sm" ${act('click', closePastPeriods)}
          >${icon('lock')}إغلاق الفترات السابقة ليوم <bdi>${today}</bdi></button>
        <button type="button" class="btn btn-sm" ${act('click', openAllPeriods)}>${icon('check')}فتح جميع الفترات</button>`
    }
    <button type="button" class="btn btn-sm toolbar-gap" ${act('click', updatePreview)}
      >${icon('undo')}إعادة التوليد التلقائي</button>
  </div>`

/** Shows the starting period in its field and in the summary. */
function drawStart(): void {
  const { periods, picked } = setup
  const today = getLocalTodayDate()
  const starting = startingPeriod(periods, picked, today)
  render(place('setup-start'), startField(periods, starting))
  const { start_date, end_date } = yearNow()
  render(
    place('setup-summary'),
    html`النطاق: <bdi>${start_date}</bdi> إلى <bdi>${end_date}</bdi> | ${
      starting
        ? html`الفترة المختارة للبدء: <strong>${starting.name}</strong> ${reasonFor(starting, picked, today)}`
        : 'تاريخ اليوم خارج نطاق الفترات المعروضة'
    }`,
  )
}

function reasonFor(starting: PeriodDraft, picked: PeriodDraft | undefined, today: string): string {
  if (contains(starting, today)) return '(مطابقة لتاريخ اليوم ✓)'
  return starting === picked ? '(مختارة يدوياً)' : '(أول فترة مفتوحة)'
}

function startField(periods: readonly PeriodDraft[], starting?: PeriodDraft): Html {
  const today = getLocalTodayDate()
  const choices = [...periods.entries()]
    .filter(([, period]) => isUsable(period))
    .map(([id, period]) => {
      const mark = contains(period, today) ? ' — فترة اليوم الحالي (تلقائي)' : ''
      return { id, name: `${period.name} (${rangeText(period)})${mark}` }
    })
  const none = periods.length > 0 ? 'يجب ترك فترة واحدة مفتوحة على الأقل' : 'جاري التحديد التلقائي...'
  return html`<div ${act('change', startChosen)}>${selectField({
    id: 'starting_period_choice',
    label: 'الفترة المحاسبية المختارة للبدء',
    hint: 'تُحدد تلقائياً حسب تاريخ الجهاز ويمكنك تعديلها لأي فترة مفتوحة',
    options: selectOptions(choices, {
      stored: choices.length > 0 && starting ? periods.indexOf(starting) : null,
      ...(choices.length === 0 && { none }),
    }),
  })}</div>`
}

export const members = addMembers({ renderFiscalYearSetupScreen })
