/*
 * Draws the account tab of the settings, with the account's details beside the password card, and
 * opens the dialog that edits them. The card is drawn from the payload it is given, while the
 * dialog reads the account from the shared settings state at the moment it opens. A successful
 * save corrects the email address shown elsewhere on the page and then refreshes the screen, which
 * brings the new values into the card.
 */
import type { SuperAdminSettingsPayload } from '../../../src/backoffice/settings/payload.ts'
import { badge } from '../../frame/lists/wording.ts'
import { act, fact, type Html, html, icon, inputField, openForm } from '../../kit/index.ts'
import { formatDate, refreshScreen, saApi, signInName, statusBadge } from '../frame/index.ts'
import { cardHead } from './cards.ts'
import { passwordCard } from './password.ts'
import { _saSettingsState } from './state.ts'

type Account = SuperAdminSettingsPayload['account']

export const renderAccountTab = ({ account }: SuperAdminSettingsPayload): Html =>
  html`<div class="settings-pair">${accountCard(account)}${passwordCard()}</div>`

/**
 * A missing user name becomes an empty text before it reaches `signInName`, and an empty phone
 * number is shown as not specified. Any status without a wording of its own is passed on as its
 * raw text.
 */
const accountCard = (account: Account): Html => html`<section class="card">
  ${cardHead(
    'user',
    'معلومات المسؤول العام',
    'البيانات الأساسية للحساب الموثق حالياً',
    html`<button type="button" class="btn" ${act('click', showEditProfileModal)}>${icon('edit')}تعديل البيانات</button>`,
  )}
  <dl class="settings-facts">
    ${fact('الاسم الكامل:', html`<strong>${account.name}</strong>`)}
    ${fact('اسم المستخدم:', signInName(account.username ?? ''))}
    ${fact('البريد الإلكتروني:', html`<bdi dir="ltr">${account.email}</bdi>`)}
    ${fact('رقم الهاتف:', html`<bdi>${account.phone || '— (غير محدد)'}</bdi>`)}
    ${fact('الدور والصلاحية:', badge(account.role, 'info'))}
    ${fact('حالة الحساب:', statusBadge(account.status, { active: 'نشط ومصرح', other: account.status }))}
    ${fact('آخر تسجيل دخول ناجح:', formatDate(account.last_login_at))}
  </dl>
</section>`

/**
 * The keys equal the ids of the four input fields, and the same object is the body of the request.
 * Renaming one means renaming the other.
 */
type Profile = Record<'name' | 'username' | 'email' | 'phone', string>

async function showEditProfileModal(): Promise<void> {
  // While no settings are loaded, the four values are undefined and the dialog still opens, just
  // without prefilled fields.
  const { name, username, email, phone }: Partial<Account> = _saSettingsState.data?.account ?? {}
  const saved = await openForm<Profile, Profile>({
    title: 'تعديل بيانات حساب المسؤول العام',
    icon: 'edit',
    note: 'تحديث الاسم واسم الدخول والبريد ورقم الهاتف',
    size: 'modal-md',
    body: html`<div class="form-grid">
      ${inputField({ id: 'name', label: 'الاسم الكامل:', value: name, required: true })}
      ${inputField({ id: 'username', label: 'اسم المستخدم (Username):', type: 'code', value: username, required: true })}
      ${inputField({ id: 'email', label: 'البريد الإلكتروني:', type: 'email', value: email, required: true })}
      ${inputField({ id: 'phone', label: 'رقم الهاتف:', type: 'phone', value: phone, more: html`placeholder="+20 100 000 0000"` })}
    </div>`,
    submit: { label: 'حفظ البيانات', busy: 'جاري الحفظ...' },
    onSubmit: (profile) =>
      saApi('PUT', 'settings/profile', profile, { fallback: 'فشل تحديث الملف التعريفي.' }),
    done: 'تم تحديث الملف التعريفي للمسؤول العام بنجاح.',
  })
  if (!saved) return
  // This element lies outside the tab and may be absent, hence the test. It gets the address from
  // the server's answer, not the text that was typed.
  const shown = document.getElementById('sa-admin-email')
  if (shown) shown.textContent = saved.data.email
  await refreshScreen()
}
