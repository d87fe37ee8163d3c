/**
 * Detects conflicting edits. With a change, the page sends in `asRead` the values that it had read of the
 * record. If GET at the same address now returns other values, the change is refused, because it would
 * overwrite someone else's. Requests without `asRead` are not checked.
 */
import { FIELD_MAP } from '../../core/audit/vocabulary.ts'
import { positiveOrZero } from '../../core/numbers.ts'
import { db } from '../db/connections.ts'
import { databaseNumber } from '../db/databaseNumber.ts'
import type { Ctx } from './context.ts'
import { Refusal } from './refusal.ts'

type Values = Readonly<Record<string, unknown>>

/** Returns a refusal if the page was loaded from a database that has been replaced since. */
export function databaseReplacedRefusal({ req }: Ctx): Refusal | undefined {
  const shown = req.headers['x-shown-database']
  if (!shown || shown === String(databaseNumber())) return undefined
  return new Refusal(
    'لم يُحفظ شيء، لأن قاعدة البيانات استُعيدت من نسخة احتياطية بعد أن فُتحت هذه الصفحة. ما كتبته ما زال أمامك: انسخ منه ما تحتاج إليه، ثم أعد تحميل الصفحة وأدخله من جديد.',
    { status: 409, code: 'DATABASE_REPLACED' },
  )
}

/**
 * Throws if the record has changed since the page read it. If the record does not exist any more, that
 * is left to the service.
 */
export function assertStillAsRead(ctx: Ctx): void {
  const refusal = databaseReplacedRefusal(ctx)
  if (refusal) throw refusal
  const { asRead, readRecord } = ctx
  if (!asRead || Object.keys(asRead).length === 0) return
  if (!readRecord) throw new Refusal('لا يوجد في هذا العنوان سجل تُقارن به البيانات المقروءة.')
  const record = readRecord() as Values | null | undefined
  if (!record) return
  const changed = Object.keys(asRead).filter((name) => !stillEquals(record[name], asRead[name]))
  if (changed.length > 0)
    throw new Refusal(conflictMessage(changed, lastEditor(ctx, record.id)), {
      status: 409,
      code: 'RECORD_CHANGED',
    })
}

/**
 * Compares only what the page has sent. Additional fields in the record are ignored, such as the stock
 * of a product in a line.
 */
function stillEquals(now: unknown, read: unknown): boolean {
  if (!isObject(now) || !isObject(read)) return (now ?? null) === (read ?? null)
  if (Array.isArray(now) && now.length !== Object.keys(read).length) return false
  return Object.entries(read).every(([name, value]) => stillEquals(now[name], value))
}

const isObject = (value: unknown): value is Values => typeof value === 'object' && value !== null

function conflictMessage(changed: readonly string[], editor: string | undefined): string {
  const fields = changed.map((name) => FIELD_MAP.get(name)).filter((word) => word !== undefined)
  const what = fields.length > 0 ? ` (${[...new Set(fields)].join('، ')})` : ''
  const who = editor ? `، وآخر من عدّله: ${editor}` : ''
  return `لم يُحفظ شيء، لأن السجل تغيّر بعد أن فتحته${what}${who}. أغلق النموذج وافتحه من جديد لترى ما فيه الآن، ثم أدخل تعديلك.`
}

const DAY_MS = 86_400_000

/**
 * The last other user who has changed the record since the page read it. The page sends how long its form has
 * been open, so that a wrong clock does not matter. Without that, the last day is searched.
 */
function lastEditor({ req, session }: Ctx, id: unknown): string | undefined {
  const age = positiveOrZero(req.headers['x-form-age']) || DAY_MS
  const latest = db.get<{ user_name: string | null }>(
    `SELECT user_name FROM audit_logs
     WHERE company_id = ? AND entity_id = ? AND module <> 'SECURITY' AND created_at > ? AND user_id IS NOT ?
     ORDER BY created_at DESC, rowid DESC LIMIT 1`,
    session?.user.company_id,
    String(id),
    new Date(Math.max(0, Date.now() - age)).toISOString(),
    session?.user.id,
  )
  return latest?.user_name ?? undefined
}
