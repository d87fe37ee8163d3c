/** The dialog that records an expense with its payment. */
import { numberOrZero } from '../../../../core/numbers.ts'
import { getDecimalPlaces } from '../../../engines/index.ts'
import { postOnlyOnPurpose } from '../../../frame/index.ts'
import {
  callApi,
  html,
  inputField,
  linesField,
  openForm,
  selectField,
  selectOptions,
} from '../../../kit/index.ts'
import { erpModules } from '../../../shell/modules.ts'
import { withRight } from '../../../shell/session.ts'
import { accountingChanged } from '../state.ts'

/** The server finds the account of an expense by these words. */
const CATEGORIES = [
  { id: 'إيجارات', name: 'إيجارات ومقرات' },
  { id: 'مرافق', name: 'مرافق (كهرباء، مياه، غاز، إنترنت)' },
  { id: 'رواتب', name: 'رواتب وأجور إدارية' },
  { id: 'صيانة', name: 'صيانة وتشغيل معدات' },
  { id: 'تسويق', name: 'دعاية وتسويق' },
  { id: 'نثريات', name: 'نثريات ومصاريف مكتبية' },
]

const METHODS = [
  { id: 'CASH', name: 'نقداً من الخزينة (Cash)' },
  { id: 'BANK', name: 'تحويل بنكي (Bank Transfer)' },
  { id: 'CHEQUE', name: 'شيك بنكي (Cheque)' },
]

interface ExpenseFields {
  category: string
  amount: string
  payment_method: string
  description: string
}

export async function openAddExpenseModal(): Promise<void> {
  const saved = await openForm<ExpenseFields, object>({
    title: 'تسجيل سند صرف ومصروف',
    sign: 'plus',
    body: html`<div class="form-grid">
      ${selectField({
        id: 'category',
        label: 'بند المصروف',
        required: true,
        wide: true,
        options: selectOptions(CATEGORIES, { stored: 'إيجارات' }),
      })}
      ${inputField({
        id: 'amount',
        label: 'المبلغ المصروف',
        type: 'amount',
        required: true,
        more: html`autofocus placeholder="${(0).toFixed(getDecimalPlaces())}"`,
      })}
      ${selectField({
        id: 'payment_method',
        label: 'طريقة السداد',
        options: selectOptions(METHODS, { stored: 'CASH' }),
      })}
      ${linesField({
        id: 'description',
        label: 'البيان والملاحظات',
        wide: true,
        more: html`placeholder="شرح تفصيلي للمصروف..."`,
      })}
    </div>`,
    submit: { label: 'حفظ المصروف', busy: 'جاري الحفظ...' },
    onOpen: (form) => postOnlyOnPurpose(form),
    onSubmit: ({ amount, ...fields }) =>
      callApi('POST', 'tenant/expenses', { ...fields, amount: numberOrZero(amount) }),
    done: 'تم تسجيل المصروف بنجاح.',
  })
  if (saved) await accountingChanged('expense', 'expenses')
}

Object.assign(erpModules, withRight('accounting.journal.create', { openAddExpenseModal }))
