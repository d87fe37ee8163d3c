/*
 * Loads one administrator, opens a form with his account data and sends the edited values back.
 * The user name is shown in a disabled input and is neither read nor sent. Scope, companies and
 * permissions are not touched here, because they have a dialog and a request of their own. After
 * saving, the screen is loaded again, so that the table shows the new values.
 */
import type { AdministratorDetails } from '../../../../src/backoffice/people/administrators.ts'
import { field, html, inputField, openForm, selectField, selectOptions } from '../../../kit/index.ts'
import { loadForForm, passwordField, refreshScreen, saApi } from '../../frame/index.ts'
import { loadAdministrator, pathOf } from './requests.ts'

/**
 * What the form hands to `onSubmit`. The keys match the ids of the inputs, and `username` is
 * missing because it cannot be changed.
 */
interface Fields {
  name: string
  email: string
  phone: string
  status: string
  password: string
}

export async function openEditAdminProfileModal(id: string): Promise<void> {
  // Loads the current data instead of taking the row of the table, which may be older.
  const loaded = await loadForForm<[AdministratorDetails]>(loadAdministrator(id))
  // Without the data there is nothing to edit, so no form opens.
  if (!loaded) return
  const [{ admin }] = loaded
  const saved = await openForm<Fields, unknown>({
    title: `تعديل بيانات المسؤول: ${admin.name || admin.username}`,
    icon: 'edit',
    size: 'modal-lg',
    body: html`<div class="form-grid">
      ${inputField({ id: 'name', label: 'الاسم الكامل', required: true, value: admin.name })}
      ${field(
        { id: 'username', label: 'اسم المستخدم (غير قابل للتعديل)' },
        html`<input class="input code" id="username" value="${admin.username}" disabled>`,
      )}
      ${inputField({ id: 'email', type: 'email', label: 'البريد الإلكتروني', required: true, value: admin.email })}
      ${inputField({ id: 'phone', type: 'phone', label: 'رقم الهاتف / الواتساب', value: admin.phone })}
      ${selectField({
        id: 'status',
        label: 'حالة الحساب',
        options: selectOptions(
          [
            { id: 'ACTIVE', name: 'نشط ومصرح له بالدخول' },
            { id: 'SUSPENDED', name: 'معلق (إنهاء الجلسات فوراً)' },
          ],
          { stored: admin.status },
        ),
      })}
      ${passwordField({
        id: 'password',
        label: 'تعيين كلمة مرور جديدة (اختياري)',
        placeholder: 'اتركه فارغاً للإبقاء على الحالية',
      })}
    </div>`,
    submit: { label: 'حفظ التعديلات', busy: 'جاري الحفظ...' },
    // A password that is empty or consists of spaces is sent as `undefined`, in line with the
    // placeholder, which says that an empty field keeps the current one. Any other password goes
    // out untrimmed: ' abc12345' keeps its first space, whereas the name, email and phone lose
    // theirs.
    onSubmit: ({ name, email, phone, status, password }) =>
      saApi(
        'PUT',
        pathOf(id),
        {
          name: name.trim(),
          email: email.trim(),
          phone: phone.trim(),
          status,
          password: password.trim() ? password : undefined,
        },
        { fallback: 'فشل تحديث بيانات المسؤول.' },
      ),
    done: 'تم تحديث بيانات المسؤول بنجاح.',
  })
  if (saved) await refreshScreen()
}
