/** Keeps year, period and date of an entry consistent in a dialog. */
import { contains, type DateRange } from '../../../../core/dates.ts'
import type { FiscalYear } from '../../../../src/ledger/fiscal/context.ts'
import type { AccountingPeriod } from '../../../../src/ledger/fiscal/periods.ts'
import {
  bidi,
  callApi,
  type Failure,
  html,
  isEntered,
  notice,
  render,
  selectOptions,
} from '../../../kit/index.ts'
import { rangeOf, rangeText } from '../../fiscal/display.ts'
import type { DatedKind, Notice } from './datedKinds.ts'
import { onDayEntered } from './entryDay.ts'
import type { LineGrid } from './lines.ts'

/** Years latest first, and the periods of all years earliest first. */
interface Calendar {
  years: readonly FiscalYear[]
  periods: readonly AccountingPeriod[]
  failure?: string
}

/** Loads all periods at once, so that choosing another year needs no request. */
export async function loadCalendar(): Promise<Calendar> {
  const [years, periods] = await Promise.all([
    callApi<readonly FiscalYear[]>('GET', 'tenant/fiscal-years'),
    callApi<readonly AccountingPeriod[]>('GET', 'tenant/accounting-periods'),
  ])
  if (years.ok && periods.ok) return { years: years.data, periods: periods.data }
  const { message } = [years, periods].find(({ ok }) => !ok) as Failure
  return { years: [], periods: [], failure: message }
}

/**
 * Synchronises the fields for year, period and date, and disables posting while the period or the lines do
 * not allow it.
 */
export class EntryPeriodFields {
  readonly #kind: DatedKind
  readonly #calendar: Calendar
  readonly #form: HTMLFormElement
  readonly #grid: LineGrid
  readonly #today: string
  #year: FiscalYear | undefined
  #period: AccountingPeriod | undefined
  #isBalanced = false

  /** `day` is the date of the entry that this one corrects. */
  constructor(kind: DatedKind, calendar: Calendar, form: HTMLFormElement, grid: LineGrid, day?: string) {
    this.#kind = kind
    this.#calendar = calendar
    this.#form = form
    this.#grid = grid
    this.#today = kind.today()

    const { years } = calendar
    const year = years.find((one) => day && contains(one, day)) ?? kind.chooseYear(years, this.#today)
    const options = years.map((one) => ({ id: one.id, name: yearText(one) }))
    render(this.#field('fiscal_year_id'), selectOptions(options, { stored: year?.id }))
    this.#openYear(year, day ?? this.#today, day)
    this.#setDay(day ?? kind.initialDay(this.#range, this.#today))
    this.#listen()
  }

  get isClosed(): boolean {
    return this.#period?.status === 'CLOSED'
  }

  get #range(): DateRange {
    return this.#period ?? this.#year ?? { start_date: this.#today, end_date: this.#today }
  }

  #listen(): void {
    const year = this.#field('fiscal_year_id')
    const period = this.#field('period_id')
    year.addEventListener('change', () => {
      const chosen = this.#calendar.years.find(({ id }) => id === year.value)
      this.#openYear(chosen, this.#kind.followsToday ? this.#today : this.#field('date').value)
      this.#moveDay()
    })
    period.addEventListener('change', () => {
      this.#openPeriod(this.#periods().find(({ id }) => id === period.value))
      this.#moveDay()
    })
    onDayEntered(this.#form, (day) => this.#followDay(day))
    this.#grid.watch(({ isBalanced }) => {
      this.#isBalanced = isBalanced
      this.#guardPosting()
    })
  }

  /** `chosen` is set if the entry gets another date than today's. */
  #openYear(year: FiscalYear | undefined, day: string, chosen?: string): void {
    this.#year = year
    this.#field('fiscal_year_id').value = year?.id ?? ''
    const period = this.#kind.choosePeriod(this.#periods(), day)
    const options = this.#periods().map((one) => ({ id: one.id, name: this.#kind.periodText(one) }))
    const none = options.length > 0 ? undefined : `-- ${this.#reasonForNone()} --`
    render(this.#field('period_id'), selectOptions(options, { stored: period?.id, none }))
    this.#openPeriod(period, chosen)
  }

  #reasonForNone(): string {
    const { failure } = this.#calendar
    return failure ? `خطأ في تحميل الفترات: ${failure}` : 'لا توجد فترات محاسبية (يرجى توليد الفترات)'
  }

  #openPeriod(period: AccountingPeriod | undefined, chosen?: string): void {
    this.#period = period
    this.#field('period_id').value = period?.id ?? ''
    const { start_date, end_date } = this.#range
    const date = this.#field('date')
    Object.assign(date, { min: start_date, max: end_date })
    const hint = date.closest('.field')?.querySelector('.field-hint') as Element
    render(hint, html`${this.#kind.within} (${rangeOf(this.#range)})`)
    this.#showNotice(
      period ? this.#kind.notice(period, this.#today, chosen) : { ...ATTENTION, text: this.#reasonForNone() },
    )
    this.#form.querySelector('[data-closed]')?.toggleAttribute('hidden', !this.isClosed)
    this.#guardPosting()
  }

  /** Selects the period that contains an entered day and, if the kind of entry allows it, also the year. */
  #followDay(day: string): void {
    const holdsDay = (range: DateRange) => contains(range, day)
    const period = this.#periods().find(holdsDay)
    const year = this.#calendar.years.find((one) => one !== this.#year && holdsDay(one))
    if (!period && year && this.#kind.followsToday) {
      this.#openYear(year, day)
      this.#moveDay()
      return
    }
    if (period) this.#openPeriod(period, day)
    else if (this.#kind.followsToday) this.#showNotice(outsideNotice(day))
    this.#setDay(day)
  }

  /** Moves the date into the chosen period, unless the user has entered a day of it. */
  #moveDay(): void {
    const date = this.#field('date')
    const isKept = isEntered(date) && contains(this.#range, date.value)
    this.#setDay(isKept ? date.value : this.#kind.moveDay(date.value, this.#range, this.#today))
  }

  /** A day outside the period can be entered, but makes the form invalid. */
  #setDay(day: string): void {
    const date = this.#field('date')
    date.value = day
    const period = this.#period
    const isOutside = period && !contains(period, day)
    date.setCustomValidity(isOutside ? this.#outsidePeriod(period, day) : '')
    this.#grid.showBalancesOf(day)
  }

  #outsidePeriod({ name, start_date, end_date }: AccountingPeriod, day: string): string {
    return `تاريخ ${this.#kind.name} (${day}) يجب أن يقع ضمن نطاق الفترة المحاسبية المحددة (${name}: من ${start_date} إلى ${end_date}).`
  }

  #showNotice({ tone, title, text }: Notice): void {
    const place = this.#form.querySelector('[data-place="notice"]') as Element
    render(place, notice(tone, ICONS[tone], html`<b>${bidi(title)}</b>: ${bidi(text)}`))
  }

  #guardPosting(): void {
    const isLocked = this.#period?.status === 'LOCKED'
    const submit = this.#form.querySelector('.modal-footer .btn-primary') as HTMLButtonElement
    submit.disabled = isLocked || !this.#isBalanced
    submit.title = isLocked ? 'الفترة مقفلة نهائياً ولا تقبل الترحيل' : ''
  }

  #periods(): readonly AccountingPeriod[] {
    return this.#calendar.periods.filter(({ fiscal_year_id }) => fiscal_year_id === this.#year?.id)
  }

  #field(name: 'fiscal_year_id' | 'period_id' | 'date'): HTMLInputElement | HTMLSelectElement {
    return this.#form.elements.namedItem(name) as HTMLInputElement | HTMLSelectElement
  }
}

const ICONS = { info: 'info', success: 'check', warning: 'lock', danger: 'warning' } as const

const yearText = (year: FiscalYear): string => {
  const mark = year.is_active ? ' ★ نشطة' : year.is_closed ? ' [مغلقة]' : ''
  return `${year.name} (${rangeText(year)})${mark}`
}

const ATTENTION = { tone: 'danger', title: 'تنبيه' } as const

const outsideNotice = (day: string): Notice => ({
  ...ATTENTION,
  text: `التاريخ المحدد (${day}) يقع خارج نطاق الفترات المحاسبية المعتمدة للسنة المالية الحالية.`,
})
