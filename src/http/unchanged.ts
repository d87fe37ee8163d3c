/**
 * Keeps the second of two people from undoing what the first has saved. A page says with its change, as `asRead`, what
 * it had read of the record: of single fields what they said, of a whole document what tells its state. It is compared
 * with what the same address answers now. Whoever names nothing is not held up.
 */
import { FIELD_MAP } from '../../core/audit/vocabulary.ts'
import { positiveOrZero } from '../../core/numbers.ts'
import { db } from '../db/connections.ts'
import { databaseNumber } from '../db/databaseNumber.ts'
import type { Ctx } from './context.ts'
import { Refusal } from './refusal.ts'

type Values = Readonly<Record<string, unknown>>

/** What a page is told that shows the records of a database which has been replaced; nothing to any other. */
export function outlived({ req }: Ctx): Refusal | undefined {
  const shown = req.headers['x-shown-database']
  if (!shown || shown === String(databaseNumber())) return undefined
  return new Refusal(
    'لم يُحفظ شيء، لأن قاعدة البيانات استُعيدت من نسخة احتياطية بعد أن فُتحت هذه الصفحة. ما كتبته ما زال أمامك: انسخ منه ما تحتاج إليه، ثم أعد تحميل الصفحة وأدخله من جديد.',
    { status: 409, code: 'DATABASE_REPLACED' },
  )
}

/** Refuses a change of what somebody has changed since the page has read it. A record that is gone is not its matter. */
export function assertUnchanged(ctx: Ctx): void {
  const refusal = outlived(ctx)
  if (refusal) throw refusal
  const { asRead, readRecord } = ctx
  if (!asRead || Object.keys(asRead).length === 0) return
  if (!readRecord) throw new Refusal('لا يوجد في هذا العنوان سجل تُقارن به البيانات المقروءة.')
  const record = readRecord() as Values | null | undefined
  if (!record) return
  const changed = Object.keys(asRead).filter((name) => !stillSays(record[name], asRead[name]))
  if (changed.length > 0)
    throw new Refusal(wordsFor(changed, lastEditor(ctx, record.id)), { status: 409, code: 'RECORD_CHANGED' })
}

/** What a record says besides, such as the stock of a product in one of its lines, makes no difference. */
function stillSays(now: unknown, read: unknown): boolean {
  if (!isHolder(now) || !isHolder(read)) return (now ?? null) === (read ?? null)
  if (Array.isArray(now) && now.length !== Object.keys(read).length) return false
  return Object.entries(read).every(([name, value]) => stillSays(now[name], value))
}

const isHolder = (value: unknown): value is Values => typeof value === 'object' && value !== null

function wordsFor(changed: readonly string[], editor: string | undefined): string {
  const fields = changed.map((name) => FIELD_MAP.get(name)).filter((word) => word !== undefined)
  const what = fields.length > 0 ? ` (${[...new Set(fields)].join('، ')})` : ''
  const who = editor ? `، وآخر من عدّله: ${editor}` : ''
  return `لم يُحفظ شيء، لأن السجل تغيّر بعد أن فتحته${what}${who}. أغلق النموذج وافتحه من جديد لترى ما فيه الآن، ثم أدخل تعديلك.`
}

const DAY_MS = 86_400_000

/**
 * Who else has changed the record since the page had read it. A form says how many milliseconds ago it was opened, which
 * no wrong clock can spoil; of whoever says nothing it is taken that he has read the record within the last day.
 */
function lastEditor({ req, session }: Ctx, id: unknown): string | undefined {
  const age = positiveOrZero(req.headers['x-form-age']) || DAY_MS
  const act = db.get<{ user_name: string | null }>(
    `SELECT user_name FROM audit_logs
     WHERE company_id = ? AND entity_id = ? AND module <> 'SECURITY' AND created_at > ? AND user_id IS NOT ?
     ORDER BY created_at DESC, rowid DESC LIMIT 1`,
    session?.user.company_id,
    String(id),
    new Date(Math.max(0, Date.now() - age)).toISOString(),
    session?.user.id,
  )
  return act?.user_name ?? undefined
}
