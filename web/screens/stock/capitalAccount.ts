/** Lets an administrator choose the capital account in a form that was refused because the company has none set. */

import {
  type Choice,
  callApi,
  offerOnRefusal,
  openForm,
  type RefusalAction,
  selectField,
  selectOptions,
} from '../../kit/index.ts'
import { isAdmin } from '../../shell/session.ts'

async function chooseCapitalAccount(accounts: readonly Choice[]): Promise<boolean> {
  const chosen = await openForm<{ capital_account_id: string }, unknown>({
    title: 'اختيار حساب رأس المال',
    note: 'تُقيد عليه الأرصدة الافتتاحية للمخزون. يمكن تغييره لاحقاً من إعدادات الشركة.',
    icon: 'accounting',
    body: selectField({
      id: 'capital_account_id',
      label: 'حساب رأس المال',
      required: true,
      options: selectOptions(accounts, { stored: accounts.length === 1 ? accounts[0]?.id : '' }),
    }),
    submit: { label: 'اعتماد الحساب', busy: 'جاري الحفظ...' },
    onSubmit: (fields) => callApi('PUT', 'tenant/settings', fields),
  })
  return chosen !== null
}

offerOnRefusal('NO_CAPITAL_ACCOUNT', ({ remedy }): RefusalAction | string => {
  const { accounts } = remedy as { accounts: readonly Choice[] }
  if (!isAdmin()) return 'اطلب اختياره من مدير النظام.'
  return accounts.length > 0
    ? { label: 'اختيار حساب رأس المال', add: () => chooseCapitalAccount(accounts) }
    : ''
})
