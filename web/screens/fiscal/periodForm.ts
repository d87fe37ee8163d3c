/** Dialog for the name and dates of a period. */
import type { AccountingPeriod } from '../../../src/ledger/fiscal/periods.ts'
import { callApi, changesTo, html, inputField, openForm, refusedField, showToast } from '../../kit/index.ts'
import { addMembers } from '../../shell/modules.ts'
import { withRight } from '../../shell/session.ts'
import { openFiscalTab } from './changes.ts'
import { refreshSelection } from './selection/screen.ts'

interface PeriodFields {
  name: string
  start_date: string
  end_date: string
}

export async function openEditAccountingPeriodModal(periodId: string): Promise<void> {
  const answer = await callApi<readonly AccountingPeriod[]>('GET', 'tenant/accounting-periods')
  if (!answer.ok) return showToast(answer.message, 'error')
  const period = answer.data.find(({ id }) => id === periodId)
  if (!period) return showToast('الفترة المحاسبية غير موجودة.', 'error')
  const saved = await openForm<PeriodFields, AccountingPeriod>({
    title: `تعديل الفترة المحاسبية (#${period.period_number})`,
    icon: 'edit',
    note: 'يجب أن تقع تواريخ الفترة ضمن نطاق السنة المالية وألا تتداخل مع فترات أخرى في نفس السنة.',
    body: html`<div class="form-grid">
      ${inputField({ id: 'name', label: 'اسم الفترة المحاسبية', required: true, wide: true, value: period.name })}
      ${inputField({ id: 'start_date', label: 'تاريخ البداية', type: 'date', required: true, value: period.start_date })}
      ${inputField({ id: 'end_date', label: 'تاريخ النهاية', type: 'date', required: true, value: period.end_date })}
    </div>`,
    submit: { label: 'حفظ تعديل الفترة', busy: 'جاري الحفظ...' },
    onSubmit: (fields, drawn) =>
      fields.start_date > fields.end_date
        ? refusedField('end_date', 'يرجى التأكد من صحة تاريخي البداية والنهاية.')
        : callApi('PUT', `tenant/accounting-periods/${periodId}`, changesTo(period, drawn, fields)),
    done: 'تم تحديث بيانات الفترة المحاسبية بنجاح.',
  })
  if (saved && !(await refreshSelection())) await openFiscalTab()
}

export const members = addMembers(withRight('accounting.journal.edit', { openEditAccountingPeriodModal }))
