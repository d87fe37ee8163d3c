/** The tab for the company's name, registration and contact details. */
import { countries } from '../../../../core/countries.ts'
import type { CompanyProfile } from '../../../../src/company/profile.ts'
import {
  type ActEvent,
  act,
  callApi,
  changesOnForm,
  checkFields,
  type Html,
  html,
  inputField,
  readFields,
  selectField,
  selectOptions,
  showToast,
} from '../../../kit/index.ts'
import { renderHeaderAndSidebar } from '../../../shell/header.ts'
import { session } from '../../../shell/session.ts'
import { drawLoaded } from '../loading.ts'
import { sendPageForm } from '../pageForm.ts'
import { companyChanged, reloadSettingsTab } from './changes.ts'

interface Fields {
  'prof-name': string
  'prof-legal-name': string
  'prof-tax-number': string
  'prof-commercial-reg': string
  'prof-email': string
  'prof-phone': string
  'prof-country': string
  'prof-address': string
}

let shown: CompanyProfile

export const drawProfile = (view: HTMLElement): Promise<void> =>
  drawLoaded<{ profile: CompanyProfile }>(view, {
    wait: 'جاري تحميل إعدادات الشركة والتهيئة الإقليمية...',
    paths: { profile: 'profile' },
    draw: ({ profile }) => profileForm(profile),
  })

function profileForm(profile: CompanyProfile): Html {
  shown = profile
  const { name, legal_name, tax_number, commercial_reg, email, phone, country, address } = profile
  return html`<form class="card" id="tab-profile" novalidate ${act('submit', saveCompanyProfile)}>
    <header class="card-header"><h2 class="card-title">بيانات الشركة</h2></header>
    <div class="card-body settings-form"><div class="form-grid">
      ${inputField({ id: 'prof-name', label: 'اسم الشركة', value: name, hint: 'يظهر في القائمة الجانبية وعلى المستندات المطبوعة.' })}
      ${inputField({ id: 'prof-legal-name', label: 'الاسم القانوني', value: legal_name, hint: 'كما ورد في السجل التجاري.' })}
      ${inputField({ id: 'prof-tax-number', label: 'الرقم الضريبي', type: 'code', value: tax_number })}
      ${inputField({ id: 'prof-commercial-reg', label: 'رقم السجل التجاري', type: 'code', value: commercial_reg, hint: 'يظهر على الفواتير والمستندات المطبوعة.' })}
      ${selectField({ id: 'prof-country', label: 'الدولة', options: selectOptions(countries(country), { stored: country || 'Egypt' }) })}
      ${inputField({ id: 'prof-email', label: 'البريد الإلكتروني', type: 'email', value: email, hint: 'يدخل به مستخدمو الشركة إلى النظام.' })}
      ${inputField({ id: 'prof-phone', label: 'رقم الهاتف', type: 'phone', value: phone })}
      ${inputField({ id: 'prof-address', label: 'العنوان', value: address, wide: true })}
    </div></div>
    <footer class="modal-footer"><button type="submit" class="btn btn-primary">حفظ بيانات الشركة</button></footer>
  </form>`
}

function readForm(form: HTMLFormElement) {
  const fields = readFields<Fields>(form)
  return {
    name: fields['prof-name'].trim(),
    legal_name: fields['prof-legal-name'].trim(),
    tax_number: fields['prof-tax-number'].trim(),
    commercial_reg: fields['prof-commercial-reg'].trim(),
    email: fields['prof-email'].trim(),
    phone: fields['prof-phone'].trim(),
    country: fields['prof-country'] || 'Egypt',
    address: fields['prof-address'].trim(),
  }
}

async function saveCompanyProfile({ currentTarget }: ActEvent<'submit'>): Promise<void> {
  const form = currentTarget as HTMLFormElement
  if (!checkFields(form)) return
  const sent = changesOnForm(shown, form, readForm)
  const saved = await sendPageForm(form, () => callApi<CompanyProfile>('PUT', 'tenant/profile', sent))
  if (!saved) return
  shown = saved.data
  showToast('تم حفظ بيانات الشركة بنجاح.', 'success')
  if (sent.email !== undefined)
    showToast('يسجل جميع المستخدمين الدخول من الآن بالبريد الجديد للشركة. يرجى إبلاغهم به.', 'warning')
  companyChanged(saved.data)
  session.companySettings = { ...session.companySettings, country: session.currentCompany?.country }
  renderHeaderAndSidebar()
  // Not awaited, because the form cannot be sent again until this function has ended.
  void reloadSettingsTab()
}
