import { html, inputField, openForm, selectField, selectOptions, showToast } from '../../kit/index.ts'
import { refreshScreen, saApi } from '../frame/index.ts'
import { companiesState } from './state.ts'

/** The choices for the line of business. The id is the stored value. */
const BUSINESSES = [
  { id: 'تجارة وتوزيع', name: 'تجارة وتوزيع' },
  { id: 'تصنيع صناعي', name: 'تصنيع وتوريد' },
  { id: 'خدمات مهنية', name: 'خدمات عامة' },
  { id: 'مقاولات وبناء', name: 'مقاولات وبناء' },
]

interface NewCompany {
  name: string
  email: string
  phone: string
  companyType: string
}

const body = html`<div class="form-grid">
  ${inputField({
    id: 'name',
    label: 'اسم الشركة / المنشأة',
    required: true,
    wide: true,
    more: html`placeholder="مثال: شركة النيل للتجارة والتوريدات"`,
  })}
  ${inputField({
    id: 'email',
    label: 'البريد الإلكتروني الرسمي',
    hint: 'بهذا البريد نفسه ينشئ صاحب الشركة حسابه في صفحة التسجيل (/register).',
    type: 'email',
    required: true,
    wide: true,
    more: html`placeholder="info@company.com"`,
  })}
  ${inputField({ id: 'phone', label: 'رقم الهاتف', type: 'phone', more: html`placeholder="010XXXXXXXX"` })}
  ${selectField({
    id: 'companyType',
    label: 'النشاط التجاري',
    options: selectOptions(BUSINESSES, { stored: 'تجارة وتوزيع' }),
  })}
</div>`

export async function openCreateCompanyModal(): Promise<void> {
  let name = ''
  const created = await openForm<NewCompany, unknown>({
    title: 'إضافة شركة ومؤسسة جديدة',
    icon: 'company',
    body,
    submit: { label: 'إنشاء الشركة', busy: 'جاري الإنشاء...' },
    onSubmit(fields) {
      name = fields.name.trim()
      const company = { ...fields, name, email: fields.email.trim(), phone: fields.phone.trim() }
      return saApi('POST', 'companies', company, { fallback: 'فشل إنشاء الشركة.' })
    },
  })
  if (!created) return
  // The new company is on the first page.
  companiesState.page = 1
  showToast(`تم إنشاء الشركة "${name}" بنجاح!`, 'success')
  await refreshScreen()
}
