/** The tab for currency, time zone, formats, number prefixes and the active fiscal year. */
import { currencies, timezones } from '../../../../core/countries.ts'
import { currencyDecimals } from '../../../../core/currency.ts'
import { decimalPlaces } from '../../../../core/numbers.ts'
import type { CompanyProfile } from '../../../../src/company/profile.ts'
import type { FiscalYear } from '../../../../src/ledger/fiscal/context.ts'
import type { OfferedAccount } from '../../../../src/stock/documents/capitalAccount.ts'
import type { CompanySettings } from '../../../engines/company.ts'
import {
  type ActEvent,
  type Answer,
  act,
  askToConfirm,
  callApi,
  changesOnForm,
  checkFields,
  type Html,
  html,
  inputField,
  isEntered,
  markIfUnchanged,
  pickFields,
  plainBidi,
  readFields,
  selectField,
  selectOptions,
  showToast,
} from '../../../kit/index.ts'
import { loadActiveFiscalYearConfig } from '../../../shell/fiscalYear.ts'
import { renderHeaderAndSidebar } from '../../../shell/header.ts'
import { fetchNotifications } from '../../../shell/notifications.ts'
import { session } from '../../../shell/session.ts'
import { confirmYear } from '../../fiscal/model.ts'
import { drawLoaded } from '../loading.ts'
import { sendPageForm } from '../pageForm.ts'
import { companyChanged } from './changes.ts'

interface Settings extends CompanySettings {
  fiscal_year_start?: string | null
  capital_account_id?: string
  current_fiscal_year?: FiscalYear | null
}

interface Fields {
  'set-currency': string
  'set-timezone': string
  'set-active-fiscal-year': string
  'set-fiscal-start': string
  'set-capital-account': string
  'set-tax-rate': string
  'set-date-format': string
  'set-decimals': string
  'set-inv-prefix': string
  'set-po-prefix': string
  'set-prd-prefix': string
}

const DATE_FORMATS = [
  { id: 'DD/MM/YYYY', name: 'يوم/شهر/سنة — 31/12/2026' },
  { id: 'YYYY-MM-DD', name: 'سنة-شهر-يوم — 2026-12-31' },
  { id: 'MM/DD/YYYY', name: 'شهر/يوم/سنة — 12/31/2026' },
]

const DECIMALS = [0, 1, 2, 3, 4].map((decimals) => ({ id: decimals, name: (1234).toFixed(decimals) }))

const MONTH_STARTS = Array.from({ length: 12 }, (_, month) => ({
  id: `${String(month + 1).padStart(2, '0')}-01`,
  name: new Date(Date.UTC(2026, month)).toLocaleDateString('ar-EG-u-nu-latn', {
    day: 'numeric',
    month: 'long',
    timeZone: 'UTC',
  }),
}))

/** The company's fiscal years, global because other scripts of the page read them. */
const page = globalThis as unknown as { __availableFiscalYears: readonly FiscalYear[] }
page.__availableFiscalYears = []

let shown: Settings

interface LoadedParts {
  settings: Settings
  years: FiscalYear[]
  capital: OfferedAccount[]
}

export const drawRegional = (view: HTMLElement): Promise<void> =>
  drawLoaded<LoadedParts>(view, {
    wait: 'جاري تحميل إعدادات الشركة والتهيئة الإقليمية...',
    paths: { settings: 'settings', years: 'fiscal-years', capital: 'capital-accounts' },
    draw: ({ settings, years, capital }) => {
      page.__availableFiscalYears = years
      return regionalForm(settings, capital)
    },
  })

function regionalForm(settings: Settings, capital: readonly OfferedAccount[]): Html {
  shown = settings
  const { currency, timezone, current_fiscal_year: active } = settings
  const prefix = (id: keyof Fields, label: string, value: string | null | undefined, usual: string) =>
    inputField({ id, label, type: 'code', value: value ?? usual, more: html`placeholder="${usual}"` })
  return html`<form class="card" id="tab-regional" novalidate ${act('submit', saveCompanySettings)}>
    <header class="card-header"><h2 class="card-title">الإعدادات الإقليمية والمالية</h2></header>
    <div class="card-body settings-form">
      <fieldset class="form-section" ${act('change', offerDecimals)}><legend>العملة والوقت</legend><div class="form-grid">
        ${selectField({ id: 'set-currency', label: 'عملة الشركة', options: selectOptions(currencies(), { stored: currency || 'EGP' }) })}
        ${selectField({ id: 'set-timezone', label: 'المنطقة الزمنية', options: selectOptions(timezones, { stored: timezone || 'Africa/Cairo' }) })}
        ${selectField({ id: 'set-date-format', label: 'صيغة التاريخ', options: selectOptions(DATE_FORMATS, { stored: settings.date_format || 'DD/MM/YYYY' }) })}
        ${selectField({ id: 'set-decimals', label: 'عدد الخانات العشرية', options: selectOptions(DECIMALS, { stored: settings.number_decimal_places ?? '2' }) })}
      </div></fieldset>
      <fieldset class="form-section" ${act('change', yearChosen)}><legend>السنة المالية</legend><div class="form-grid">
        ${selectField({ id: 'set-active-fiscal-year', label: 'السنة المالية النشطة', hint: 'السنوات المغلقة لا يمكن العمل فيها.', options: yearOptions(active) })}
        ${selectField({ id: 'set-fiscal-start', label: 'بداية السنة المالية', options: selectOptions(MONTH_STARTS, { stored: settings.fiscal_year_start || '01-01' }) })}
        ${shownDate('set-fy-start-date', 'تبدأ السنة المختارة في', active?.start_date)}
        ${shownDate('set-fy-end-date', 'وتنتهي في', active?.end_date)}
      </div></fieldset>
      <fieldset class="form-section"><legend>المخزون الافتتاحي</legend><div class="form-grid">
        ${selectField({ id: 'set-capital-account', label: 'حساب رأس المال', hint: 'تُقيد عليه الأرصدة الافتتاحية للأصناف.', options: selectOptions(capital, { stored: settings.capital_account_id, storedName: 'الحساب المختار', none: 'يُعرف من دليل الحسابات' }) })}
      </div></fieldset>
      <fieldset class="form-section"><legend>الضريبة وترقيم المستندات</legend><div class="form-grid">
        ${inputField({ id: 'set-tax-rate', label: 'نسبة الضريبة الافتراضية (%)', type: 'amount', required: true, least: 0, value: settings.default_tax_rate ?? '14.0' })}
        ${prefix('set-inv-prefix', 'بادئة فواتير المبيعات', settings.invoice_prefix, 'INV-')}
        ${prefix('set-po-prefix', 'بادئة المشتريات', settings.purchase_prefix, 'PO-')}
        ${prefix('set-prd-prefix', 'بادئة أوامر الإنتاج', settings.production_prefix, 'PRD-')}
      </div></fieldset>
    </div>
    <footer class="modal-footer"><button type="submit" class="btn btn-primary">حفظ الإعدادات</button></footer>
  </form>`
}

/** Offers three decimals for a dinar. Fewer than before are never offered, because stored amounts may have them. */
function offerDecimals({ target, currentTarget }: ActEvent<'change'>): void {
  const { id, value: currency } = target as HTMLSelectElement
  const field = currentTarget.querySelector('#set-decimals') as HTMLSelectElement
  if (id !== 'set-currency' || isEntered(field)) return
  const decimals = currencyDecimals(currency)
  const stored = decimalPlaces(shown.number_decimal_places)
  field.value = String(decimals > 2 ? Math.max(decimals, stored) : stored)
}

/** Closed years are listed but disabled. */
function yearOptions(active: FiscalYear | null | undefined): Html {
  const years = page.__availableFiscalYears
  const option = ({ id, name, is_closed }: FiscalYear): Html => {
    const isActive = id === active?.id
    return html`<option value="${id}" ${isActive && html`selected`} ${Boolean(is_closed) && !isActive && html`disabled`}
      >${plainBidi(name)}${is_closed ? ' (مغلقة)' : ''}</option>`
  }
  return html`${!active && html`<option value="">${years.length > 0 ? 'اختر...' : 'لا توجد سنوات مالية بعد'}</option>`}${years.map(option)}`
}

const shownDate = (id: string, label: string, value: string | undefined): Html =>
  inputField({ id, label, type: 'code', value, more: html`readonly` })

/** Only shows the dates of the chosen year. The company changes to it when the settings are saved. */
function onActiveFiscalYearSelectChange(id: string): void {
  const year = page.__availableFiscalYears.find((one) => String(one.id) === String(id))
  if (!year) return
  const show = (field: string, date: string) => {
    const input = document.getElementById(field) as HTMLInputElement | null
    if (input) input.value = date ?? ''
  }
  show('set-fy-start-date', year.start_date)
  show('set-fy-end-date', year.end_date)
}

const shownYear = (form: HTMLElement): string => readFields<Fields>(form)['set-active-fiscal-year']

const yearChosen = ({ currentTarget }: ActEvent<'change'>) =>
  onActiveFiscalYearSelectChange(shownYear(currentTarget))

/** Empty fields get their default values, except for the tax rate, which is required. */
function readForm(form: HTMLElement) {
  const fields = readFields<Fields>(form)
  const { currentCompany } = session
  return {
    currency: fields['set-currency'].trim().toUpperCase() || currentCompany?.currency || 'EGP',
    timezone: fields['set-timezone'].trim() || currentCompany?.timezone || 'Africa/Cairo',
    current_fiscal_year_id: shownYear(form),
    fiscal_year_start: fields['set-fiscal-start'] || '01-01',
    capital_account_id: fields['set-capital-account'],
    default_tax_rate: fields['set-tax-rate'].trim(),
    date_format: fields['set-date-format'] || 'DD/MM/YYYY',
    number_decimal_places: fields['set-decimals'] || '2',
    invoice_prefix: fields['set-inv-prefix'].trim() || 'INV-',
    purchase_prefix: fields['set-po-prefix'].trim() || 'PO-',
    production_prefix: fields['set-prd-prefix'].trim() || 'PRD-',
  }
}

const OTHER_CURRENCY =
  'تغيير العملة لا يحوّل أي مبلغ: تبقى الأرقام كما هي، وتظهر الفواتير والتقارير القديمة وتُطبع من جديد بالعملة الجديدة. هل تريد تغيير عملة الشركة؟'

type Sent = Partial<ReturnType<typeof readForm>> & { asRead: object }

async function saveCompanySettings({ currentTarget }: ActEvent<'submit'>): Promise<void> {
  const form = currentTarget as HTMLFormElement
  if (!checkFields(form)) return
  const sent = changesOnForm(shown, form, readForm)
  if (sent.currency && !(await askToConfirm(OTHER_CURRENCY))) return
  const year = page.__availableFiscalYears.find(({ id }) => id === sent.current_fiscal_year_id)
  if (year && !(await confirmYear(year))) return
  const saved = await sendPageForm(form, () => saveBoth(sent))
  if (!saved) return
  const { profile, settings } = saved.data
  shown = { ...shown, ...pickFields(settings, ...(Object.keys(sent) as (keyof Settings)[])) }
  companyChanged(profile)
  session.companySettings = { ...session.companySettings, ...settings }
  if (settings.current_fiscal_year) session.currentActiveFiscalYear = settings.current_fiscal_year
  await loadActiveFiscalYearConfig()
  renderHeaderAndSidebar()
  void fetchNotifications()
  showToast('تم حفظ إعدادات الشركة والعملة والمنطقة الزمنية بنجاح.', 'success')
  // A colleague may have closed the year while the form was open.
  const chosen = sent.current_fiscal_year_id
  if (chosen && settings.current_fiscal_year?.id !== chosen)
    showToast('لم تتغير السنة المالية النشطة: السنة المختارة مغلقة أو لم تعد موجودة.', 'warning')
}

/**
 * Currency and time zone are also part of the company profile. It is updated only after the settings have been
 * accepted.
 */
async function saveBoth(sent: Sent): Promise<Answer<{ profile: CompanyProfile; settings: Settings }>> {
  const { currency, timezone } = sent
  const settings = await callApi<Settings>('PUT', 'tenant/settings', sent)
  if (!settings.ok) return settings
  const profile = await callApi<CompanyProfile>(
    'PUT',
    'tenant/profile',
    markIfUnchanged({ currency, timezone }),
  )
  if (!profile.ok) return profile
  return { ...settings, data: { profile: profile.data, settings: settings.data } }
}

Object.assign(globalThis, { onActiveFiscalYearSelectChange })
