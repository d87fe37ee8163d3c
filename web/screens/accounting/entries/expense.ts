/** Dialog that records an expense with its payment. */
import { numberOrZero } from '../../../../core/numbers.ts'
import { EXPENSE_METHODS } from '../../../../core/paymentMethods.ts'
import type { AccountWithBalance } from '../../../../src/ledger/chart/accountList.ts'
import { getDecimalPlaces, moneyText } from '../../../engines/index.ts'
import { preventPostingByEnter } from '../../../frame/index.ts'
import {
  callApi,
  html,
  inputField,
  latest,
  openForm,
  render,
  selectField,
  selectOptions,
  textareaField,
} from '../../../kit/index.ts'
import { missingRight } from '../../../shell/listRights.ts'
import { addMembers } from '../../../shell/modules.ts'
import { withRight } from '../../../shell/session.ts'
import {
  loadPaymentAccounts,
  onPaymentMethodChange,
  pairPaymentFields,
  paymentAccountOptions,
} from '../../trade/editors/paymentAccounts.ts'
import { accountingChanged } from '../changes.ts'

const WAGES = 'رواتب'

/** The server finds the expense account by these ids. */
const CATEGORIES = [
  { id: 'إيجارات', name: 'إيجارات ومقرات' },
  { id: 'مرافق', name: 'مرافق (كهرباء، مياه، غاز، إنترنت)' },
  { id: WAGES, name: 'رواتب وأجور إدارية' },
  { id: 'صيانة', name: 'صيانة وتشغيل معدات' },
  { id: 'تسويق', name: 'دعاية وتسويق' },
  { id: 'نثريات', name: 'نثريات ومصاريف مكتبية' },
]

interface ExpenseFields {
  category: string
  amount: string
  payment_method: string
  payment_account_id: string
  description: string
}

export async function openAddExpenseModal(): Promise<void> {
  const accounts = await loadPaymentAccounts()
  const saved = await openForm<ExpenseFields, object>({
    title: 'تسجيل سند صرف ومصروف',
    icon: 'plus',
    body: html`<div class="form-grid">
      ${selectField({
        id: 'category',
        label: 'بند المصروف',
        required: true,
        wide: true,
        options: selectOptions(CATEGORIES, { stored: 'إيجارات' }),
      })}
      <p class="field-hint field-wide" id="accrued-wages" role="status" hidden></p>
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
        options: selectOptions(EXPENSE_METHODS, { stored: 'CASH' }),
      })}
      ${selectField({
        id: 'payment_account_id',
        label: 'حساب الخزينة أو البنك',
        wide: true,
        options: paymentAccountOptions(accounts),
      })}
      ${textareaField({
        id: 'description',
        label: 'البيان والملاحظات',
        wide: true,
        more: html`placeholder="شرح تفصيلي للمصروف..."`,
      })}
    </div>`,
    submit: { label: 'حفظ المصروف', busy: 'جاري الحفظ...' },
    onOpen: (form) => {
      preventPostingByEnter(form)
      const method = form.elements.namedItem('payment_method') as HTMLSelectElement
      pairPaymentFields(method, 'payment_account_id')
      onPaymentMethodChange(method, 'payment_account_id')
      const category = form.elements.namedItem('category') as HTMLSelectElement
      const note = form.querySelector('#accrued-wages') as HTMLElement
      category.addEventListener('change', () => warnOfAccruedWages(note, category.value))
    },
    onSubmit: ({ amount, ...fields }) =>
      callApi('POST', 'tenant/expenses', { ...fields, amount: numberOrZero(amount) }),
    done: 'تم تسجيل المصروف بنجاح.',
  })
  if (saved) await accountingChanged('expense', 'expenses')
}

const ACCOUNTS = 'tenant/accounts'

/**
 * Production orders post the wages of their bills of materials to this account, and include them in the cost
 * of products.
 */
const ACCRUED_EXPENSES = '233000'

/** If that account has an open balance, warns that wages of production must be paid from there. */
async function warnOfAccruedWages(note: HTMLElement, category: string): Promise<void> {
  const isLatest = latest(note)
  note.hidden = true
  if (category !== WAGES || missingRight(ACCOUNTS)) return
  const answer = await callApi<AccountWithBalance[]>('GET', ACCOUNTS)
  if (!answer.ok || !isLatest()) return
  const account = answer.data.find(({ known_as, code }) => (known_as ?? code) === ACCRUED_EXPENSES)
  if (account?.balance_nature !== 'CREDIT') return
  const { name_ar, code, current_balance } = account
  render(
    note,
    html`على حساب «${name_ar}» (${code}) مستحقات قدرها ${moneyText(current_balance)}. إن كانت هذه أجور عمال الإنتاج، فقد دخلت في تكلفة المنتجات: ادفعها بسند صرف على ذلك الحساب، وإلا حُسبت مرتين.`,
  )
  note.hidden = false
}

export const members = addMembers(withRight('accounting.journal.create', { openAddExpenseModal }))
