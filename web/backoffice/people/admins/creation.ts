/*
 * Opens the form that creates a delegated administrator and sends the result to the server. Its
 * body joins the account fields with the scope, company and permission choices of `grantFields`.
 * On submission the account fields arrive as values, whereas `readGrant` collects the choices from
 * the form element, and both go out in one request. The companies and the catalogue come from
 * `_saAdminsState`, so the screen must have filled that state before the dialog opens.
 */
import { html, icon, inputField, notice, openForm, selectField, selectOptions } from '../../../kit/index.ts'
import { passwordField, refreshScreen, saApi } from '../../frame/index.ts'
import { type GrantWords, grantFields, readGrant } from './grant.ts'
import { _saAdminsState } from './state.ts'

const WORDS: GrantWords = {
  scope: 'نطاق الوصول للشركات والمنشآت (Company Access Scope)',
  all: 'يحق للمسؤول رؤية وإدارة كافة الشركات المسجلة على المنصة',
  selected: 'يتم حصر رؤية وإدارة المسؤول بالشركات المحددة أدناه فقط',
  noCompanies: 'لا توجد شركات مسجلة في المنصة حالياً.',
  permissions: 'الصلاحيات والعمليات التشغيلية (Granular Operational Permissions)',
  tickAll: 'تحديد كافة الصلاحيات المتاحة',
  note: notice(
    'info',
    'lock',
    html`<strong>ملاحظة أمنية:</strong> الصلاحيات الحساسة (مثل إدارة مسؤولي المنصة وتصفير المنصة) مقصورة حصرياً على المسؤول العام الرئيسي للنظام ولا يمكن تفويضها.`,
  ),
}

/**
 * The keys match the ids of the inputs in `account`. The scope and the check boxes are not listed,
 * because `readGrant` reads them.
 */
interface Fields {
  name: string
  username: string
  email: string
  phone: string
  password: string
  status: string
}

/** Offers the companies and permissions that the screen behind the dialog has loaded. */
export async function openCreateAdminModal(): Promise<void> {
  // Taken once at opening, without a request of its own. A company added on the server since the
  // screen was loaded is not offered until the screen is loaded again.
  const { companies, catalog } = _saAdminsState
  let form: HTMLFormElement
  const created = await openForm<Fields, unknown>({
    title: 'إضافة مسؤول مفوض جديد (Delegated Admin)',
    icon: 'shield',
    note: 'إنشاء حساب مسؤول وتعيين الصلاحيات التشغيلية ونطاق الوصول للشركات بدقة',
    size: 'modal-xl',
    body: html`
      <section class="grant-part"><h3 class="signed">${icon('user')}البيانات الأساسية ومعلومات الدخول</h3>${account()}</section>
      ${grantFields({ prefix: '', words: WORDS, isUnconfined: true, companies, assigned: [], catalog, granted: [] })}`,
    submit: { label: 'حفظ وإنشاء المسؤول المفوض', busy: 'جاري إنشاء المسؤول...' },
    // Keeps the element, because `onSubmit` receives just the values and `readGrant` has to search
    // the form for ticked boxes.
    onOpen: (opened) => {
      form = opened
    },
    onSubmit: ({ name, username, email, phone, password, status }) => {
      const grant = readGrant(form)
      // A failure has the key `ok` and a grant has not, which is how the two are told apart.
      // Giving `Grant` such a key would break this test. Returning here sends no request, so the
      // administrator can complete the choice.
      if ('ok' in grant) return grant
      // Spaces around these texts are dropped. The password is passed on as typed, because a space
      // may belong to it. Within this callback the name hides the function `account`, which has
      // already built the body by then.
      const account = {
        name: name.trim(),
        username: username.trim(),
        email: email.trim(),
        phone: phone.trim(),
      }
      // The grant is spread, so `company_access_scope`, `assigned_company_ids` and `permissions`
      // stand beside `name` and `email` in the request instead of in an object of their own.
      return saApi(
        'POST',
        'admins',
        { ...account, password, status, ...grant },
        {
          fallback: 'فشل إنشاء حساب المسؤول.',
        },
      )
    },
    done: 'تم إنشاء حساب المسؤول المفوض بنجاح',
  })
  // Loads the list again, so that the new account appears in the table and in the figures.
  if (created) await refreshScreen()
}

/**
 * The inputs for the account itself. The phone number is the one text that may stay empty, and the
 * status starts as ACTIVE.
 */
const account = () => html`<div class="form-grid">
  ${inputField({
    id: 'name',
    label: 'الاسم الكامل للمسؤول',
    required: true,
    hint: 'اسم الشخص أو الموظف المسؤول ثلاثياً',
    more: html`placeholder="م. أحمد محمد علي"`,
  })}
  ${inputField({
    id: 'username',
    type: 'code',
    label: 'اسم المستخدم (Username)',
    required: true,
    hint: 'معرّف الدخول الفريد للمسؤول (حروف إنجليزية وأرقام)',
    more: html`placeholder="admin_support" autocomplete="off"`,
  })}
  ${inputField({
    id: 'email',
    type: 'email',
    label: 'البريد الإلكتروني',
    required: true,
    hint: 'البريد الرسمي المستخدم لتسجيل الدخول والإشعارات',
    more: html`placeholder="support@company.com"`,
  })}
  ${inputField({
    id: 'phone',
    type: 'phone',
    label: 'رقم الهاتف / الواتساب',
    hint: 'رقم الاتصال المباشر للمسؤول (اختياري)',
    more: html`placeholder="+20 100 000 0000"`,
  })}
  ${passwordField({
    id: 'password',
    label: 'كلمة المرور الابتدائية',
    required: true,
    placeholder: '8 خانات على الأقل',
    hint: 'كلمة مرور مؤقتة يُطلب من المسؤول استخدامها للدخول',
  })}
  ${selectField({
    id: 'status',
    label: 'الحالة الابتدائية للحساب',
    hint: 'حالة تفعيل حساب المسؤول في النظام',
    options: selectOptions(
      [
        { id: 'ACTIVE', name: 'نشط ومصرح له بالدخول فوراً' },
        { id: 'SUSPENDED', name: 'معلق (محظور من الدخول حالياً)' },
      ],
      { stored: 'ACTIVE' },
    ),
  })}
</div>`
