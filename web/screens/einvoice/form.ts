/** Form for the connection to the tax authority. */
import type { EtaSettings } from '../../../src/einvoice/settings.ts'
import {
  approvalField,
  type Choice,
  field,
  type Html,
  html,
  selectField,
  selectOptions,
} from '../../kit/index.ts'

interface Entry {
  /** Name of the setting on the server. */
  member: keyof EtaSettings
  /** Suffix of the field's id. */
  id: string
  label: string
  placeholder?: string
  /** Marked as required but not enforced, because incomplete settings are enough for trying things out. */
  isMarkedRequired?: true
  isSecret?: true
  /** Ordinary text instead of a code. */
  isProse?: true
  choices?: readonly Choice[]
  /** The value of an empty field. */
  fallback?: string
  /** Shown only in forms that ask for the certificate. */
  ofCertificate?: true
}

const CONNECTION: readonly Entry[] = [
  {
    member: 'environment',
    id: 'env',
    label: 'بيئة التشغيل',
    isMarkedRequired: true,
    choices: [
      { id: 'preprod', name: 'بيئة الاختبار التجريبية (Pre-Production / Sandbox)' },
      { id: 'prod', name: 'بيئة التشغيل الفعلية (Production Live)' },
    ],
  },
  {
    member: 'taxpayer_id',
    id: 'taxpayer',
    label: 'رقم التسجيل الضريبي (9 أرقام)',
    placeholder: 'مثال: 123456789',
    isMarkedRequired: true,
  },
  {
    member: 'activity_code',
    id: 'activity',
    label: 'كود النشاط الضريبي',
    placeholder: 'مثال: 4610',
    isMarkedRequired: true,
    fallback: '4610',
  },
  {
    member: 'company_legal_name',
    id: 'company-name',
    label: 'الاسم القانوني المسجل للشركة',
    isProse: true,
  },
  {
    member: 'client_id',
    id: 'client-id',
    label: 'كود العميل (Client ID)',
    placeholder: 'UUID من بوابة الضرائب',
    isMarkedRequired: true,
  },
  {
    member: 'client_secret',
    id: 'client-secret',
    label: 'الرمز السري (Client Secret)',
    placeholder: 'Secret من بوابة الضرائب',
    isMarkedRequired: true,
    isSecret: true,
  },
]

/** Address of the branch that issues the invoices, as registered with the authority. */
const ADDRESS: readonly Entry[] = [
  { member: 'branch_id', id: 'branch', label: 'كود الفرع لدى مصلحة الضرائب', fallback: '0' },
  { member: 'governorate', id: 'governorate', label: 'المحافظة', isProse: true },
  { member: 'city', id: 'city', label: 'المدينة أو الحي', isProse: true },
  { member: 'street', id: 'street', label: 'الشارع', isProse: true },
  { member: 'building_number', id: 'building', label: 'رقم المبنى', isProse: true },
]

const SEAL: readonly Entry[] = [
  {
    member: 'signing_mode',
    id: 'signing-mode',
    label: 'وضع التوقيع',
    choices: [
      { id: 'mock_test', name: 'وضع الاختبار التجريبي بدون توقيع (Pre-Prod Sandbox v0.9)' },
      { id: 'software', name: 'شهادة ختم إلكتروني برمجية (Software eSeal v1.0)' },
      { id: 'hardware_token', name: 'فلاشة توقيع إلكتروني (USB Hardware Token v1.0)' },
    ],
  },
  {
    member: 'token_pin',
    id: 'token-pin',
    label: 'الرقم السري للتوكن (Token PIN)',
    placeholder: 'PIN التوكن',
    isSecret: true,
  },
  {
    member: 'certificate_serial',
    id: 'cert-serial',
    label: 'الرقم التسلسلي للشهادة',
    ofCertificate: true,
  },
]

export interface EtaFormPlace {
  /** Prefix of the field ids. The dialog and the tab can be on the page at the same time. */
  host: 'eta' | 'app-eta'
  /** Whether to ask for the signing certificate, for computers that have several. */
  withSerial?: boolean
  /** Whether to trim texts and replace empty ones by their `fallback`. */
  trims?: boolean
}

export interface EtaForm {
  fields(settings: EtaSettings): Html
  /** Converts the values of the form into a request. */
  payload(values: Readonly<Record<string, string | boolean>>): Record<string, string | boolean>
}

export function etaForm({ host, withSerial = false, trims = false }: EtaFormPlace): EtaForm {
  const seal = SEAL.filter(({ ofCertificate }) => withSerial || !ofCertificate)
  const idOf = (name: string) => `${host}-${name}`
  const sentValue = (entry: Entry, value: string) => (trims ? value.trim() || (entry.fallback ?? '') : value)
  return {
    fields: (settings) => {
      const draw = (entry: Entry) => control(idOf(entry.id), entry, String(settings[entry.member] ?? ''))
      return html`<label class="check"><input type="checkbox" id="${idOf('enabled')}" name="${idOf('enabled')}"
          ${settings.enabled && html`checked`}>تفعيل تكامل الفاتورة الإلكترونية المصرية</label>
        <div class="form-grid">${CONNECTION.map(draw)}</div>
        <fieldset class="form-section"><legend>عنوان المنشأة في الفواتير الإلكترونية</legend
          ><div class="form-grid">${ADDRESS.map(draw)}</div></fieldset>
        <fieldset class="form-section"><legend>إعدادات الختم والتوقيع الإلكتروني (eSeal)</legend
          ><div class="form-grid">${seal.map(draw)}</div></fieldset>
        ${approvalField({
          id: idOf('txpassword'),
          label: 'كلمة مرور المدير لحفظ إعدادات الضرائب (إذا تم تفعيل الحماية)',
          required: false,
          more: html`placeholder="أدخل كلمة مرور المدير للمتابعة..."`,
        })}`
    },
    payload: (values) => ({
      enabled: values[idOf('enabled')] === true,
      ...Object.fromEntries(
        [...CONNECTION, ...ADDRESS, ...seal].map((entry) => [
          entry.member,
          sentValue(entry, String(values[idOf(entry.id)] ?? '')),
        ]),
      ),
      txPassword: values[idOf('txpassword')] ?? '',
    }),
  }
}

function control(id: string, entry: Entry, value: string): Html {
  const { label, isMarkedRequired: required, choices, isSecret, isProse, placeholder, fallback = '' } = entry
  if (choices)
    return selectField({
      id,
      label,
      required,
      options: selectOptions(choices, { stored: value || choices[0]?.id }),
    })
  // Keeps the browser from filling in or storing one of its own passwords.
  const kind = isSecret
    ? html`type="password" autocomplete="new-password"`
    : html`type="text" autocomplete="off"`
  return field(
    { id, label, required },
    html`<input ${kind} class="input ${!isProse && 'code'}" id="${id}" name="${id}" value="${value || fallback}" placeholder="${placeholder}">`,
  )
}
