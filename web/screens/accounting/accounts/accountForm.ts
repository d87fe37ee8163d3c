/** Dialogs for adding and editing accounts. */
import { ACCOUNT_TYPES } from '../../../../core/choices.ts'
import type { Account } from '../../../../src/ledger/chart/accounts.ts'
import {
  type Answer,
  approvalField,
  callApi,
  changesTo,
  createPicker,
  type Html,
  html,
  inputField,
  namedChoices,
  openForm,
  pickerField,
  selectField,
  selectOptions,
  showToast,
} from '../../../kit/index.ts'
import { addMembers } from '../../../shell/modules.ts'
import { withRight } from '../../../shell/session.ts'
import { accountingChanged } from '../changes.ts'
import { switchAccTab } from '../workspace.ts'

interface AccountFields {
  code: string
  name_ar: string
  name_en: string
  type: string
  category: string
  parent_id: string
  is_posting: boolean
}

export async function openAddAccountModal(parentId?: string): Promise<void> {
  // If the accounts cannot be loaded, a new one can still be added without a parent.
  const answer = await loadAccounts()
  const accounts = answer.ok ? answer.data : []
  const added = await openForm<AccountFields, Account>({
    title: 'إضافة حساب بدليل الحسابات',
    icon: 'plus',
    body: fields({ type: accounts.find(({ id }) => id === parentId)?.type }, answer.ok),
    pickers: [parentPicker(accounts, parentId, selectTypeOf, answer.ok)],
    submit: { label: 'حفظ الحساب', busy: 'جاري الحفظ...' },
    onSubmit: (values) => callApi('POST', 'tenant/accounts', accountFrom(values)),
    done: 'تمت إضافة الحساب بنجاح.',
  })
  if (added) await accountingChanged('account-create', 'accounts')
}

export async function openEditAccountModal(id: string): Promise<void> {
  const answer = await loadAccounts()
  if (!answer.ok) return showToast(answer.message, 'error')
  const account = answer.data.find((one) => one.id === id)
  if (!account) return showToast('الحساب غير موجود.', 'error')

  const others = answer.data.filter((one) => one !== account)
  const saved = await openForm<AccountFields & { managerPassword: string }, Account>({
    title: `تعديل الحساب المالي (${account.code})`,
    icon: 'edit',
    body: html`${fields(account)}
      ${approvalField({
        label: 'كلمة مرور مدير النظام (لتأكيد الصلاحية الإدارية)',
        required: false,
        more: html`placeholder="أدخل كلمة مرور مدير النظام..."`,
      })}`,
    pickers: [parentPicker(others, account.parent_id, selectTypeOf)],
    submit: { label: 'حفظ التعديلات', busy: 'جاري الحفظ...' },
    onSubmit: ({ managerPassword: password, ...values }, { managerPassword, ...drawn }) =>
      callApi('PUT', `tenant/accounts/${id}`, {
        ...changesTo(account, accountFrom(drawn), accountFrom(values)),
        ...(password && { managerApproval: { password } }),
      }),
    done: 'تم تحديث بيانات الحساب بنجاح.',
  })
  if (saved) await switchAccTab('accounts')
}

/** Selects the type of the parent, which is nearly always right. The user can change it. */
function selectTypeOf(parent: Account | null): void {
  const type = document.getElementById('type') as HTMLSelectElement
  if (parent) type.value = parent.type
}

const loadAccounts = (): Promise<Answer<readonly Account[]>> => callApi('GET', 'tenant/accounts')

/** New accounts require a parent, because it determines their line on the statements. */
function fields(account: Partial<Account>, asksForParent = false): Html {
  const { id, code, name_ar, name_en, type = 'ASSET', category, is_posting = 1 } = account
  return html`<div class="form-grid">
    ${inputField({
      id: 'code',
      label: 'كود الحساب',
      type: 'code',
      required: true,
      value: code,
      more: html`placeholder="مثال: 1015 أو 4020"`,
    })}
    ${inputField({
      id: 'name_ar',
      label: 'اسم الحساب بالعربية',
      required: true,
      value: name_ar,
      more: html`placeholder="مثال: إيرادات عقود الصيانة"`,
    })}
    ${inputField({
      id: 'name_en',
      label: id ? 'الاسم بالإنجليزية' : 'الاسم بالإنجليزية (اختياري)',
      value: name_en,
      more: html`dir="auto" placeholder="Maintenance Contract Revenue"`,
    })}
    ${selectField({
      id: 'type',
      label: id ? 'النوع المالي' : 'النوع المالي الرئيسي',
      required: true,
      options: selectOptions(namedChoices(ACCOUNT_TYPES), { stored: type }),
    })}
    ${pickerField({
      id: 'parent_id',
      label: 'الحساب الرئيسي الأب (Parent)',
      wide: true,
      required: asksForParent,
    })}
    ${inputField({
      id: 'category',
      label: 'التصنيف المحاسبي',
      wide: true,
      value: category,
      more: html`dir="auto" placeholder="CURRENT_ASSET, BANK, CASH, OPERATING_EXPENSE"`,
    })}
    <div class="field field-wide">
      <label class="check"><input type="checkbox" name="is_posting" ${is_posting !== 0 && html`checked`}
        >حساب فرعي يقبل الترحيل المباشر لقيود اليومية (Posting Account)</label>
      <p class="field-hint">إذا كان الحساب تجميعياً (Parent) يحتوي على حسابات فرعية، أزل التحديد لجعله حساباً رئيسياً للمجاميع فقط.</p>
    </div>
  </div>`
}

/** The parent is searched for, because charts contain an account for every customer. */
function parentPicker(
  accounts: readonly Account[],
  parentId?: string | null,
  onChoose?: (parent: Account | null) => void,
  required = false,
) {
  return createPicker({
    id: 'parent_id',
    required,
    placeholder: required ? 'ابحث برقم أو اسم الحساب الذي يتبعه...' : '-- بدون حساب أب (حساب رئيسي) --',
    rows: accounts,
    show: ({ id, code, name_ar }) => ({ id, code, name: name_ar, chosenText: `${code} - ${name_ar}` }),
    chosen: accounts.find(({ id }) => id === parentId),
    onChoose,
  })
}

function accountFrom({ parent_id, is_posting, ...texts }: AccountFields) {
  const trimmed = Object.entries(texts).map(([name, text]) => [name, text.trim()])
  return { ...Object.fromEntries(trimmed), parent_id: parent_id || null, is_posting }
}

export const members = addMembers(
  withRight('accounting.account.create', { openAddAccountModal }),
  withRight('accounting.account.edit', { openEditAccountModal }),
)
