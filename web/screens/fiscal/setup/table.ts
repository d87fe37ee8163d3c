/** Table of the proposed periods, either read-only or editable. */
import type { PeriodDraft } from '../../../../src/ledger/fiscal/split.ts'
import { badge, type Words, wordBadge } from '../../../frame/index.ts'
import { type ActEvent, act, type Html, html, lineInput, selectOptions } from '../../../kit/index.ts'
import { contains, isUsable } from '../rules.ts'

const STATES: Words = {
  OPEN: { text: 'مفتوحة ✓', tone: 'success' },
  other: { text: 'مغلقة', tone: 'danger' },
}

const STATUS_CHOICES = [
  { id: 'OPEN', name: 'مفتوحة ✓' },
  { id: 'CLOSED', name: 'مغلقة' },
]

export type EditedField = 'name' | 'start_date' | 'end_date' | 'status'

export interface SetupTable {
  periods: readonly PeriodDraft[]
  starting: PeriodDraft | undefined
  today: string
  isEditing: boolean
  pick(index: number): void
  edit(index: number, field: EditedField, event: ActEvent<'input'>): void
}

export function setupTable(table: SetupTable): Html {
  const drawRow = table.isEditing ? editedRow : shownRow
  return html`<table class="table ${table.isEditing && 'fiscal-edited'}">
    <thead><tr><th>#</th><th>اسم الفترة المحاسبية</th><th>تاريخ البداية</th><th>تاريخ النهاية</th>
      <th>الحالة الأولية</th><th>فترة البدء</th></tr></thead>
    <tbody>${table.periods.map(
      (period, index) =>
        html`<tr class="${rowClass(table, period)}"><td>${period.period_number}</td>${drawRow(table, period, index)}</tr>`,
    )}</tbody>
  </table>`
}

function rowClass({ starting, today }: SetupTable, period: PeriodDraft): string {
  if (contains(period, today)) return 'today'
  if (period === starting) return 'chosen'
  return isUsable(period) ? '' : 'faded'
}

const todayMark = ({ today }: SetupTable, period: PeriodDraft) =>
  contains(period, today) && badge('فترة اليوم الحالي', 'warning')

function shownRow(table: SetupTable, period: PeriodDraft, index: number): Html {
  return html`
    <td><span class="strong">${period.name}</span> ${todayMark(table, period)}
      ${period.period_number === 1 && badge('الأرصدة الافتتاحية')}</td>
    <td class="nowrap"><bdi>${period.start_date}</bdi></td>
    <td class="nowrap"><bdi>${period.end_date}</bdi></td>
    <td>${wordBadge(STATES, period.status)}</td>
    <td>${pickOf(table, period, index)}</td>`
}

function pickOf({ starting, pick }: SetupTable, period: PeriodDraft, index: number): Html | string {
  if (period === starting) return badge('✓ مختارة للبدء', 'info')
  if (!isUsable(period)) return '—'
  return html`<button type="button" class="btn btn-sm btn-quiet" ${act('click', pick, index)}>اختيار</button>`
}

function editedRow(table: SetupTable, period: PeriodDraft, index: number): Html {
  const { starting, edit, pick } = table
  const input = (field: 'name' | 'start_date' | 'end_date', label: string) =>
    lineInput({
      name: `period_${field}`,
      label,
      type: field === 'name' ? 'text' : 'date',
      value: period[field],
      more: act('input', edit, index, field),
    })
  return html`
    <td>${input('name', 'اسم الفترة المحاسبية')} ${todayMark(table, period)}</td>
    <td>${input('start_date', 'تاريخ البداية')}</td>
    <td>${input('end_date', 'تاريخ النهاية')}</td>
    <td><select class="input" aria-label="الحالة الأولية" ${act('input', edit, index, 'status')}
      >${selectOptions(STATUS_CHOICES, { stored: period.status })}</select></td>
    <td>${
      isUsable(period)
        ? html`<input type="radio" name="starting_period" title="تعيين كفترة البدء" aria-label="تعيين كفترة البدء"
            ${period === starting && html`checked`} ${act('change', pick, index)}>`
        : 'مغلقة'
    }</td>`
}
