/** Fields for choosing a fiscal year and one of its periods. */
import type { AccountingPeriod } from '../../../../src/ledger/fiscal/periods.ts'
import { badge, type Words, wordBadge, wordFor } from '../../../frame/index.ts'
import { type ActEvent, type Answer, act, field, type Html, html, plainBidi } from '../../../kit/index.ts'
import type { EffectiveFiscalYear } from '../../../shell/session.ts'
import { rangeOf, rangeText } from '../display.ts'
import { contains, formatFrequencyLabel, getLocalTodayDate, isUsable } from '../rules.ts'

export interface Selection {
  years: readonly EffectiveFiscalYear[]
  year?: EffectiveFiscalYear
  /** Undefined while they are being loaded. */
  periods?: Answer<readonly AccountingPeriod[]>
  period?: AccountingPeriod
}

/** Handles a choice. Define it once and not per drawing, because the page keeps every handler. */
type ChangeHandler = (event: ActEvent<'change'>) => unknown

interface Option {
  id: string
  text: string
  isSelected: boolean
  isOpen: boolean
}

const optionOf = ({ id, text, isSelected, isOpen }: Option): Html =>
  html`<option value="${id}" ${isSelected && html`selected`} ${!isOpen && html`disabled`}>${plainBidi(text)}</option>`

export function yearField({ years, year }: Selection, chosen: ChangeHandler): Html {
  const options = years.map((one) => {
    const { id, name, period_frequency, is_closed, is_active } = one
    const mark = is_closed ? ' [مغلقة]' : is_active ? ' ★ (النشطة)' : ''
    const text = `${name} (${rangeText(one)}) — ${formatFrequencyLabel(period_frequency)}${mark}`
    return optionOf({ id, text, isSelected: id === year?.id, isOpen: !is_closed })
  })
  const text = {
    id: 'fiscal-year',
    label: '1. السنة المالية (Fiscal Year)',
    hint: 'اختر السنة المالية التي تتبع لها القيود والتقارير.',
    required: true,
  }
  return field(
    text,
    html`<select class="input" id="fiscal-year" ${act('change', chosen)}
      ><option value="">-- اختر السنة المالية --</option>${options}</select>`,
  )
}

const TAGS: Words = { OPEN: { text: '✓' }, LOCKED: { text: '[مقفلة نهائياً]' }, other: { text: '[مغلقة]' } }

export function periodField({ year, periods, period }: Selection, chosen: ChangeHandler): Html {
  const today = getLocalTodayDate()
  const options = periods?.ok
    ? periods.data.map((one) => {
        const { id, name, status } = one
        const mark = contains(one, today) ? ' (اليوم)' : ''
        const text = `${name} (${rangeText(one)}) ${wordFor(TAGS, status, 'table')}${mark}`
        return optionOf({ id, text, isSelected: id === period?.id, isOpen: isUsable(one) })
      })
    : []
  const text = {
    id: 'fiscal-period',
    label: '2. الفترة المحاسبية النشطة (Accounting Period)',
    hint: 'فقط الفترات المفتوحة يمكن اعتمادها للعمل والترحيل.',
    required: true,
  }
  return field(
    text,
    html`<select class="input" id="fiscal-period" ${!periods?.ok && html`disabled`}
      ${act('change', chosen)}
      ><option value="">${invitation(year, periods)}</option>${options}</select>`,
  )
}

function invitation(year: Selection['year'], periods: Selection['periods']): string {
  if (!year) return '-- اختر السنة المالية أولاً --'
  if (!periods) return 'جاري تحميل الفترات...'
  if (!periods.ok) return `خطأ في تحميل الفترات: ${periods.message}`
  return periods.data.length > 0
    ? '-- اختر الفترة المحاسبية --'
    : '-- لا توجد فترات محاسبية معرفة لهذه السنة --'
}

const STATES: Words = {
  OPEN: { text: 'مفتوحة للعمليات والترحيل ✓', tone: 'success' },
  LOCKED: { text: 'مقفلة نهائياً', tone: 'quiet' },
  other: { text: 'مغلقة محاسبياً', tone: 'danger' },
}

export function periodCard(period: AccountingPeriod | undefined): Html {
  if (!period)
    return html`<p class="field-hint">يرجى اختيار فترة محاسبية من القائمة أعلاه لعرض بياناتها وتأكيد الدخول.</p>`
  const today = getLocalTodayDate()
  return html`<dl class="facts">
    <div><dt>الفترة المحاسبية:</dt><dd>${period.name} ${period.period_number === 1 && badge('الأرصدة الافتتاحية')}</dd></div>
    <div><dt>الحالة:</dt><dd>${wordBadge(STATES, period.status)}</dd></div>
    <div><dt>نطاق التواريخ:</dt><dd>${rangeOf(period)}</dd></div>
    <div><dt>مطابقة تاريخ اليوم:</dt><dd>${
      contains(period, today) ? 'متطابق مع تاريخ اليوم' : html`غير متطابق (<bdi>${today}</bdi>)`
    }</dd></div>
  </dl>`
}
