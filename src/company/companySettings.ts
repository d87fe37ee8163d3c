/** The settings that pages read and change together. Services read single ones by `settings.ts`. */
import { auditBy } from '../audit/recorder.ts'
import { db } from '../db/connections.ts'
import { updateRow } from '../db/rows.ts'
import type { Ctx } from '../http/context.ts'
import { Refusal } from '../http/refusal.ts'
import { getCompanyLocalizationConfig } from './localization.ts'
import { regionIn } from './profile.ts'
import { settings } from './settings.ts'

/** Settings that pages cannot read and write as plain texts, by the reason for it. */
const SPECIAL = {
  /** Stored in the company's own row. */
  companyColumn: /^(currency|timezone|country)$/,
  /** Computed at each reading. */
  derived: /^(is_egypt|(current|effective|viewing)_fiscal_year|effective_fiscal_year_id)$/,
  /** Changed only by their own services, which ask for a password. */
  owned: /^(tx_protection|eta)_/,
  /** Written only by the setup, because it decides which company owns the server. */
  ofSetup: /^setup_completed$/,
  /** Never sent to pages, and so never recorded in the audit log. */
  secret: /^(tx_protection_password_hash|eta_client_secret|eta_token_pin)$/,
}

const isPlain = (key: string): boolean => !Object.values(SPECIAL).some((keys) => keys.test(key))

/** Settings by name, including computed ones. */
export type SettingsMap = Readonly<Record<string, unknown>>

/** Settings of a module that depends on this one, and its reaction to changes. */
export interface SettingsPart {
  read(companyId: string): SettingsMap
  /** Runs in the transaction of the change, after the texts have been stored. */
  changed(companyId: string, changes: SettingsMap, before: SettingsMap): void
}

const parts: SettingsPart[] = []

/** Modules call this when they are loaded. */
export function extendSettings(part: SettingsPart): void {
  parts.push(part)
}

/** The settings that every page loads when it starts. They require no permission, so secrets are left out. */
export function getCompanySettings(companyId: string): SettingsMap {
  const stored = settings.read(companyId)
  const shown = Object.entries(stored).filter(([key]) => !SPECIAL.secret.test(key))
  return Object.assign(
    Object.fromEntries(shown),
    { tx_protection_has_password: Boolean(stored.tx_protection_password_hash) },
    regionOf(companyId),
    ...parts.map((part) => part.read(companyId)),
  )
}

export function updateCompanySettings(ctx: Ctx, changes: SettingsMap): SettingsMap {
  const { companyId } = ctx
  const before = getCompanySettings(companyId)
  const texts = Object.entries(changes)
    .filter(([key, value]) => isPlain(key) && value !== null && value !== undefined)
    .map(([key, value]) => [key, settingText(key, value)] as const)

  db.transaction(() => {
    updateRegion(companyId, changes)
    for (const [key, text] of texts) settings.write(companyId, key, text, 'general')
    for (const part of parts) part.changed(companyId, changes, before)
  })

  const after = getCompanySettings(companyId)
  const sent = (map: SettingsMap) => Object.fromEntries(Object.keys(changes).map((key) => [key, map[key]]))
  auditBy(ctx, {
    action: 'UPDATE_SETTINGS',
    module: 'SETTINGS',
    entityType: 'CompanySettings',
    entityId: companyId,
    oldValues: sent(before),
    newValues: sent(after),
  })
  return after
}

function regionOf(companyId: string) {
  const { company, currency, timezone, country, isEgypt } = getCompanyLocalizationConfig(companyId)
  if (!('name' in company)) return {}
  return { currency, timezone, country: country || 'Egypt', is_egypt: isEgypt }
}

/** Setting one of the three values stores all of them. The others then keep their current defaults. */
function updateRegion(companyId: string, changes: SettingsMap): void {
  const { currency, timezone, country } = regionIn(changes)
  if (!currency && !timezone && !country) return
  const now = regionOf(companyId)
  updateRow('companies', companyId, {
    currency: currency ?? now.currency,
    timezone: timezone ?? now.timezone,
    country: country ?? now.country,
  })
}

function settingText(key: string, value: unknown): string {
  if (typeof value === 'object') throw new Refusal(`قيمة الإعداد (${key}) غير صالحة.`)
  return String(value)
}
