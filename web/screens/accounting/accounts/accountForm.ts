/** Dialogs for adding and editing accounts. */
import { ACCOUNT_TYPES, PAYMENT_ACCOUNT_KINDS } from '../../../../core/choices.ts'
import { isPaymentAccountKind } from '../../../../core/paymentMethods.ts'
import type { Account } from '../../../../src/ledger/chart/accounts.ts'
import {
  type Answer,
  act,
  approvalField,
  callApi,
  changesTo,
  createPicker,
  type Html,
  html,
  inputField,
  isEntered,
  namedChoices,
  openForm,
  pickerField,
  render,
  selectField,
  selectOptions,
  showToast,
} from '../../../kit/index.ts'
import { addMembers } from '../../../shell/modules.ts'
import { withRight } from '../../../shell/session.ts'
import { holdsMoney } from '../../trade/editors/paymentAccounts.ts'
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
    body: fields(
      { type: accounts.find(({ id }) => id === parentId)?.type, parent_id: parentId },
      accounts,
      answer.ok,
    ),
    pickers: [parentPicker(accounts, {}, parentId, answer.ok)],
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
    body: html`${fields(account, answer.data)}
      ${approvalField({
        label: 'كلمة مرور مدير النظام (لتأكيد الصلاحية الإدارية)',
        required: false,
        more: html`placeholder="أدخل كلمة مرور مدير النظام..."`,
      })}`,
    pickers: [parentPicker(others, account, account.parent_id)],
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

/** Selects the type of the parent, which is nearly always right, unless the user has chosen a type. */
function selectTypeOf(parent: Account | null): void {
  const type = document.getElementById('type') as HTMLSelectElement
  if (parent && !isEntered(type)) type.value = parent.type
}

/** Cash boxes and bank accounts have one of two categories, on which payments rely. Other categories are free text. */
function categoryField({ id, category, is_posting }: Partial<Account>, isMoney: boolean): Html {
  if (isMoney)
    return selectField({
      id: 'category',
      label: 'نوع حساب النقدية',
      // A stored group is asked once it accepts entries.
      required: !id || is_posting === 0,
      options: selectOptions(namedChoices(PAYMENT_ACCOUNT_KINDS), {
        stored: isPaymentAccountKind(category) ? category : '',
      }),
    })
  return inputField({
    id: 'category',
    label: 'التصنيف المحاسبي',
    value: category,
    more: html`dir="auto" placeholder="CURRENT_ASSET, FIXED_ASSET, OPERATING_EXPENSE"`,
  })
}

/** Shows the field that fits the chosen parent. An account that leaves the cash boxes and banks is none any more. */
function showCategoryField(account: Partial<Account>, isMoney: boolean): void {
  const { category } = account
  const place = document.getElementById('category-place') as HTMLElement
  const isShown = isMoney === (place.querySelector('select') !== null)
  const keepsCategory = isMoney || !isPaymentAccountKind(category)
  if (!isShown) render(place, categoryField({ ...account, category: keepsCategory ? category : '' }, isMoney))
  hideCategoryOfGroup()
}

/** A group below the cash boxes and banks is neither of them, so the form does not ask for its kind. */
function hideCategoryOfGroup(): void {
  const place = document.getElementById('category-place') as HTMLFieldSetElement
  const isPosting = document.querySelector('.modal-content [name=is_posting]:checked') !== null
  place.disabled = place.hidden = !isPosting && place.querySelector('select') !== null
}

const loadAccounts = (): Promise<Answer<readonly Account[]>> => callApi('GET', 'tenant/accounts')

/** New accounts require a parent, because it determines their line on the statements. */
function fields(account: Partial<Account>, accounts: readonly Account[], asksForParent = false): Html {
  const { id, code, name_ar, name_en, type = 'ASSET', parent_id, is_posting = 1 } = account
  const parent = accounts.find((one) => one.id === parent_id)
  const isMoney = holdsMoney(parent, accounts)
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
    <fieldset class="field-wide category-place" id="category-place" ${isMoney && is_posting === 0 && html`disabled hidden`}
      >${categoryField(account, isMoney)}</fieldset>
    <div class="field field-wide">
      <label class="check"><input type="checkbox" name="is_posting" ${is_posting !== 0 && html`checked`}
          ${act('change', hideCategoryOfGroup)}>حساب فرعي يقبل الترحيل المباشر لقيود اليومية (Posting Account)</label>
      <p class="field-hint">إذا كان الحساب تجميعياً (Parent) يحتوي على حسابات فرعية، أزل التحديد لجعله حساباً رئيسياً للمجاميع فقط.</p>
    </div>
  </div>`
}

/** Said below a parent that accepts entries so far. */
const BECOMES_GROUP =
  'يقبل هذا الحساب القيود الآن. بعد الحفظ يصبح حساباً رئيسياً للمجاميع فقط: تبقى حركاته السابقة ضمن مجموعه، ولا يمكن اختياره في السندات والقيود الجديدة.'

/** The parent is searched for, because charts contain an account for every customer. */
function parentPicker(
  accounts: readonly Account[],
  account: Partial<Account>,
  parentId?: string | null,
  required = false,
) {
  return createPicker({
    id: 'parent_id',
    required,
    placeholder: required ? 'ابحث برقم أو اسم الحساب الذي يتبعه...' : '-- بدون حساب أب (حساب رئيسي) --',
    rows: accounts,
    show: ({ id, code, name_ar, is_posting }) => ({
      id,
      code,
      name: name_ar,
      chosenText: `${code} - ${name_ar}`,
      about: is_posting ? BECOMES_GROUP : undefined,
    }),
    chosen: accounts.find(({ id }) => id === parentId),
    onChoose: (parent) => {
      selectTypeOf(parent)
      showCategoryField(account, holdsMoney(parent, accounts))
    },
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
