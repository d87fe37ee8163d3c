import { type Environment, registrationNumber } from '../../core/einvoicing.ts'
import { textOf } from '../../core/text.ts'
import { requireApproval } from '../access/approval.ts'
import { settings } from '../company/settings.ts'
import { db } from '../db/connections.ts'
import type { Ctx } from '../http/context.ts'
import { Refusal } from '../http/refusal.ts'
import type { RequestData } from '../http/requestFields.ts'
import { assertEgyptCompany, type EgyptianCompany } from './company.ts'
import { logExchange } from './log.ts'
import { secretBox } from './secretBox.ts'

export interface EtaSettings {
  enabled: boolean
  environment: Environment
  document_version: string
  taxpayer_id: string
  activity_code: string
  client_id: string
  client_secret: string
  has_client_secret: boolean
  token_pin: string
  has_token_pin: boolean
  /** "mock_test" sends unsigned documents to the test system. In all other modes documents are signed. */
  signing_mode: string
  certificate_serial: string
  company_legal_name: string
  branch_id: string
  country: 'EG'
  governorate: string
  city: string
  street: string
  building_number: string
  auto_submit: boolean
}

type Field = Exclude<keyof EtaSettings, 'has_client_secret' | 'has_token_pin' | 'country'>

/** The settings as stored, with secrets decrypted. */
type Texts = Record<Field, string>

interface Setting {
  key: string
  field: Field
  /** The value while nothing is stored. */
  fallback(company: EgyptianCompany): string | null
  /** Converts the value that a form sends into the one that is stored. */
  accept(sent: unknown, current: string): string
  isSecret?: true
}

/** Shown in place of a stored secret. A form that sends it back leaves the secret unchanged. */
export const MASK = '•'.repeat(8)

const environmentOf = (text: unknown): Environment => (text === 'prod' ? 'prod' : 'preprod')

export const environmentInForce = (companyId: string): Environment =>
  environmentOf(settings.read(companyId, 'eta_environment'))

const isOn = (text: string): boolean => ['true', '1'].includes(text)

export const isSwitchedOn = (companyId: string): boolean =>
  isOn(settings.read(companyId, 'eta_enabled') ?? '')

export function assertSwitchedOn({ enabled }: EtaSettings): void {
  if (!enabled)
    throw new Refusal(
      'تكامل الفاتورة الإلكترونية غير مفعّل، فلا تُرسل أي فاتورة لمصلحة الضرائب. فعّله من إعدادات منظومة الضرائب أولاً.',
    )
}

function setting(field: Field, fallback: Setting['fallback'] | string = '', more: Partial<Setting> = {}) {
  const usual = typeof fallback === 'string' ? () => fallback : fallback
  return { key: `eta_${field}`, field, fallback: usual, accept: textOf, ...more } satisfies Setting
}

const checkbox = { accept: (sent: unknown) => String(Boolean(sent)) }
const secret = {
  accept: (sent: unknown, current: string) => (textOf(sent) === MASK ? current : textOf(sent)),
  isSecret: true,
} as const

export const ETA_KEYS: readonly Setting[] = [
  setting('enabled', 'false', checkbox),
  setting('environment', 'preprod', { accept: environmentOf }),
  setting('taxpayer_id', ({ tax_number }) => tax_number),
  setting('activity_code', '4610'),
  setting('client_id'),
  setting('client_secret', '', secret),
  setting('token_pin', '', secret),
  setting('signing_mode', 'mock_test', { accept: (sent, current) => textOf(sent) || current }),
  setting('document_version'),
  setting('certificate_serial'),
  setting('company_legal_name', ({ legal_name, name }) => legal_name || name || 'VUVIDAZUR AZE Client'),
  setting('branch_id', '0'),
  setting('governorate', 'Cairo'),
  setting('city', 'Cairo'),
  setting('street', ({ address }) => address || 'شارع التحرير'),
  setting('building_number', '1'),
  setting('auto_submit', 'false', checkbox),
]

export function getEtaSettings(companyId: string, maskSecrets = true): EtaSettings {
  const texts = readTexts(assertEgyptCompany(companyId))
  const hasSecret = texts.client_secret.trim() !== ''
  const hasPin = texts.token_pin.trim() !== ''
  const shown = (isSet: boolean, text: string) => (maskSecrets ? (isSet ? MASK : '') : text)
  return {
    enabled: isOn(texts.enabled),
    environment: environmentOf(texts.environment),
    document_version: texts.document_version,
    taxpayer_id: texts.taxpayer_id,
    activity_code: texts.activity_code,
    client_id: texts.client_id,
    client_secret: shown(hasSecret, texts.client_secret),
    has_client_secret: hasSecret,
    token_pin: shown(hasPin, texts.token_pin),
    has_token_pin: hasPin,
    signing_mode: texts.signing_mode,
    certificate_serial: texts.certificate_serial,
    company_legal_name: texts.company_legal_name,
    branch_id: texts.branch_id,
    country: 'EG',
    governorate: texts.governorate,
    city: texts.city,
    street: texts.street,
    building_number: texts.building_number,
    auto_submit: isOn(texts.auto_submit),
  }
}

/**
 * Saves the settings that were sent. Missing ones keep their current value, which is stored with the others.
 */
export function updateEtaSettings(ctx: Ctx, sent: RequestData): EtaSettings {
  const company = assertEgyptCompany(ctx.companyId)
  requireApproval(ctx, { action: 'UPDATE_ETA_SETTINGS', entityType: 'EtaSettings', entityId: null })
  const texts = acceptedTexts(readTexts(company), sent)
  db.transaction(() => {
    for (const { key, field, isSecret } of ETA_KEYS)
      settings.write(company.id, key, isSecret ? secretBox.seal(texts[field]) : texts[field], 'eta')
    logSave(ctx, texts)
  })
  return getEtaSettings(company.id)
}

function readTexts(company: EgyptianCompany): Texts {
  const stored = settings.read(
    company.id,
    ETA_KEYS.map(({ key }) => key),
  )
  const texts = Object.fromEntries(
    ETA_KEYS.map(({ key, field, fallback, isSecret }) => {
      const text = stored[key] ?? ''
      return [field, (isSecret ? secretBox.open(text) : text) || (fallback(company) ?? '')]
    }),
  ) as Texts
  return { ...texts, document_version: texts.document_version || versionFor(texts, '') }
}

function acceptedTexts(current: Texts, sent: RequestData): Texts {
  const texts = Object.fromEntries(
    ETA_KEYS.map(({ field, accept }) => {
      const value = sent[field] ?? undefined
      return [field, value === undefined ? current[field] : accept(value, current[field])]
    }),
  ) as Texts
  return {
    ...texts,
    // Also checks the current value, because the company's tax number serves as default and may not be a valid
    // registration number.
    taxpayer_id: taxpayerId(texts.taxpayer_id),
    document_version: versionFor(texts, textOf(sent.document_version)),
  }
}

/** Only the test system accepts version 0.9, which has no signature. */
function versionFor({ environment, signing_mode }: Texts, wanted: string): string {
  const isUnsigned = signing_mode === 'mock_test' || wanted === '0.9'
  return environmentOf(environment) === 'preprod' && isUnsigned ? '0.9' : '1.0'
}

function taxpayerId(sent: string): string {
  const id = registrationNumber(sent)
  if (sent && !id)
    throw new Refusal('رقم التسجيل الضريبي لمنظومة الضرائب المصرية يجب أن يتكون من 9 أرقام صحيحة.')
  return id ?? ''
}

function logSave({ companyId, user }: Ctx, texts: Texts): void {
  const { environment, document_version, taxpayer_id, activity_code, client_id, signing_mode } = texts
  logExchange(companyId, {
    action: 'SETTINGS_UPDATE',
    status: 'SUCCESS',
    details: {
      environment,
      document_version,
      taxpayer_id,
      activity_code,
      client_id: client_id && `${client_id.slice(0, 4)}...`,
      has_secret: texts.client_secret !== '',
      signing_mode,
    },
    by: { id: user.id, name: user.name || user.username || 'مدير النظام' },
  })
}
