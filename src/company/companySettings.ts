import { auditBy } from '../audit/recorder.ts'
import { db } from '../db/connections.ts'
import { updateRow } from '../db/rows.ts'
import type { Ctx } from '../http/context.ts'
import { Refusal } from '../http/refusal.ts'
import { getCompanyLocalizationConfig } from './localization.ts'
import { placeIn } from './profile.ts'
import { settings } from './settings.ts'

/** The settings that are more than a text which pages read and write, by what is special about them. */
const SPECIAL = {
  /** Kept in the company's own row. */
  companyColumn: /^(currency|timezone|country)$/,
  /** Worked out at each reading. */
  derived: /^(is_egypt|(current|effective|viewing)_fiscal_year|effective_fiscal_year_id)$/,
  /** Changed only by their owners, who ask for a password. */
  owned: /^(tx_protection|eta)_/,
  /** Written by the setup, for it says whom this server belongs to. */
  ofSetup: /^setup_completed$/,
  /** Never shown, and so never recorded either. */
  secret: /^(tx_protection_password_hash|eta_client_secret|eta_token_pin)$/,
}

const isPlain = (key: string): boolean => !Object.values(SPECIAL).some((keys) => keys.test(key))

/** Settings by their names, with what follows from them. */
export type SettingsMap = Readonly<Record<string, unknown>>

/** What a subject above this one adds to the settings, and what a change of them means to it. */
export interface SettingsPart {
  read(companyId: string): SettingsMap
  /** Runs within the change, after the texts have been stored. */
  changed(companyId: string, changes: SettingsMap): void
}

const parts: SettingsPart[] = []

/** Called by the subjects when they are loaded. */
export function extendSettings(part: SettingsPart): void {
  parts.push(part)
}

/** What every page learns of its company when it starts, whoever has signed in. */
export function getCompanySettings(companyId: string): SettingsMap {
  const stored = settings.read(companyId)
  const shown = Object.entries(stored).filter(([key]) => !SPECIAL.secret.test(key))
  return Object.assign(
    Object.fromEntries(shown),
    { tx_protection_has_password: Boolean(stored.tx_protection_password_hash) },
    placeOf(companyId),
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
    movePlace(companyId, changes)
    for (const [key, text] of texts) settings.write(companyId, key, text, 'general')
    for (const part of parts) part.changed(companyId, changes)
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

function placeOf(companyId: string) {
  const { company, currency, timezone, country, isEgypt } = getCompanyLocalizationConfig(companyId)
  if (!('name' in company)) return {}
  return { currency, timezone, country: country || 'Egypt', is_egypt: isEgypt }
}

/** Whoever says one of the three settles all: where the company had none, its default becomes its own. */
function movePlace(companyId: string, changes: SettingsMap): void {
  const { currency, timezone, country } = placeIn(changes)
  if (!currency && !timezone && !country) return
  const now = placeOf(companyId)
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
