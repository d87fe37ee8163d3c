/** The settings of the console that each administrator has for himself, with their checks and defaults. */
import { wholeNumber } from '../../../core/numbers.ts'
import { textOf } from '../../../core/text.ts'
import { centralDb } from '../../db/connections.ts'
import { OFFICE_SETTINGS } from '../../db/migrations/060_superadmin_settings_and_session_security.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import { auditAdministratorAction } from '../frame.ts'
import { changeAccount } from '../people/accounts.ts'

interface Setting<T extends string | number | boolean | null> {
  read: (stored: string) => T
  /**
   * Validates a value from a form; undefined stands for the default. Without `accept`, no form can change the
   * setting.
   */
  accept?: (sent: unknown) => T | undefined
  /** Takes the place of the default while nothing is stored. */
  unset?: string
}

const number: Setting<number | null> = { read: wholeNumber }

const numberIf = (isValid: (number: number) => boolean): Setting<number | null> => ({
  read: wholeNumber,
  accept(sent) {
    const number = wholeNumber(sent)
    return number !== null && isValid(number) ? number : undefined
  },
})

const minutes = (least: number, most: number, refusal: string): Setting<number | null> => ({
  read: wholeNumber,
  accept(sent) {
    const number = wholeNumber(sent) ?? 0
    if (number < least || number > most) throw new Refusal(refusal)
    return number
  },
})

const oneOf = (...known: string[]): Setting<string> => ({
  read: String,
  accept: (sent) => known.find((choice) => choice === sent),
})

/** Enabled unless the value says otherwise. */
const enabledByDefault: Setting<boolean> = {
  read: (stored) => stored !== '0' && stored !== 'false',
  accept: (sent) => sent !== false && sent !== '0',
}

/** The groups and the defaults come from `OFFICE_SETTINGS` in the migration that creates the table. */
const SETTINGS = {
  security: {
    session_timeout_minutes: minutes(
      5,
      10_080,
      'مدة مهلة الجلسة يجب أن تكون بين 5 دقائق و 7 أيام (10080 دقيقة).',
    ),
    inactivity_logout_enabled: {
      read: (stored: string): boolean => stored === '1' || stored === 'true',
      accept: Boolean,
      unset: '0',
    },
    inactivity_timeout_minutes: minutes(2, 1440, 'مدة الخمول يجب أن تكون بين 2 دقيقة و 24 ساعة.'),
    max_failed_logins: number,
    lockout_duration_minutes: number,
  },
  dashboard: {
    language: oneOf('ar', 'en'),
    theme: oneOf('dark_navy', 'dark_slate', 'high_contrast'),
    default_page_size: numberIf((size) => [10, 20, 25, 50, 100].includes(size)),
    notify_inquiries: enabledByDefault,
    notify_failed_logins: enabledByDefault,
  },
  system: {
    display_timezone: { read: String, accept: (sent: unknown) => textOf(sent) || undefined },
    date_format: oneOf('YYYY-MM-DD', 'DD/MM/YYYY', 'DD-MM-YYYY'),
    time_format: oneOf('12h', '24h'),
    auto_backup_enabled: enabledByDefault,
    backup_retention_days: numberIf((days) => days >= 1 && days <= 365),
  },
} satisfies { [Group in SettingGroup]: Record<keyof (typeof OFFICE_SETTINGS)[Group], object> }

export type SettingGroup = keyof typeof OFFICE_SETTINGS

/** The settings of a group by key. A stored number that cannot be parsed is null. */
export type Settings<Group extends SettingGroup> = {
  [Key in keyof (typeof SETTINGS)[Group]]: (typeof SETTINGS)[Group][Key] extends {
    read: (stored: string) => infer T
  }
    ? T
    : never
}

type Rule = Setting<string | number | boolean | null>
const rulesOf = (group: SettingGroup): [key: string, Rule, usual: string][] => {
  const usual: Readonly<Record<string, string>> = OFFICE_SETTINGS[group]
  return Object.entries<Rule>(SETTINGS[group]).map(([key, rule]) => [key, rule, usual[key] as string])
}

/** The stored texts of an administrator's settings, by key. */
export type StoredSettings = ReadonlyMap<string, string>

export function storedSettings(userId: string): StoredSettings {
  const rows = centralDb.all<{ setting_key: string; setting_value: string }>(
    'SELECT setting_key, setting_value FROM superadmin_settings WHERE user_id = ?',
    userId,
  )
  return new Map(rows.map(({ setting_key, setting_value }) => [setting_key, setting_value]))
}

export function readSettings<Group extends SettingGroup>(
  group: Group,
  stored: StoredSettings,
): Settings<Group> {
  const values = rulesOf(group).map(([key, { read, unset }, usual]) => [
    key,
    read(stored.get(key) || (unset ?? usual)),
  ])
  return Object.fromEntries(values)
}

const AUDIT_ACTIONS = {
  security: { action: 'SUPER_ADMIN_SECURITY_SETTINGS_UPDATE', entityType: 'SecurityConfiguration' },
  dashboard: { action: 'SUPER_ADMIN_PREFERENCES_UPDATE', entityType: 'DashboardPreferences' },
  system: { action: 'SUPER_ADMIN_SYSTEM_SETTINGS_UPDATE', entityType: 'SystemConfiguration' },
} as const

/** Stores a whole group. Settings that the form leaves out are reset to their defaults. */
export function saveSettings<Group extends SettingGroup>(ctx: Ctx, group: Group): Partial<Settings<Group>> {
  const values = rulesOf(group).flatMap(([key, { accept, read }, usual]) =>
    accept ? [[key, accept(ctx.body[key]) ?? read(usual)] as const] : [],
  )
  const { id } = ctx.user
  const before: Readonly<Record<string, unknown>> = readSettings(group, storedSettings(id))
  changeAccount((file) => {
    for (const [key, value] of values)
      file.run(
        `INSERT INTO superadmin_settings (id, user_id, setting_key, setting_value, setting_group)
         VALUES (?, ?, ?, ?, ?)
         ON CONFLICT (user_id, setting_key) DO UPDATE SET setting_value = excluded.setting_value,
           setting_group = excluded.setting_group, updated_at = datetime('now')`,
        `saset_${id}_${key}`,
        id,
        key,
        value,
        group,
      )
  })
  const saved = Object.fromEntries(values) as Partial<Settings<Group>>
  const oldValues = Object.fromEntries(values.map(([key]) => [key, before[key]]))
  auditAdministratorAction(ctx, {
    ...AUDIT_ACTIONS[group],
    module: 'SETTINGS',
    entityId: id,
    oldValues,
    newValues: saved,
  })
  return saved
}
