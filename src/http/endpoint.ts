import { translateField } from '../../core/audit/vocabulary.ts'
import { textOf } from '../../core/text.ts'
import { LongList } from '../db/longList.ts'
import { codeRead } from './codes.ts'
import type { Ctx } from './context.ts'
import { assertDateExists } from './dates.ts'
import { sendError, sendNotFound } from './envelope.ts'
import { answerOnce, type Success, wasAnswered } from './formAnswers.ts'
import { changesSince } from './listChanges.ts'
import { partAskedFor } from './listParts.ts'
import { sendAnswer } from './longAnswer.ts'
import { assertNumberRead } from './numbers.ts'
import { Refusal, type RefusalOptions } from './refusal.ts'
import type { Run } from './routes.ts'
import { type FieldTest, testedWhenRead } from './sent.ts'
import { assertUnchanged } from './unchanged.ts'
import { Postponed } from './underWay.ts'

export interface EndpointOptions<T> {
  /** The status of a success; 200 unless something is created. */
  status?: number
  /** What is sent of the result, where that is not all of it. */
  data?: (result: T) => unknown
  /** What a success says, if the result itself does not say it. */
  message?: string | null | ((result: T) => string)
  /** What is answered, with status 404, when the service finds nothing. */
  missing?: string | ((ctx: Ctx) => string)
  /** How refusals are answered, whatever status and code the service gives them. */
  refusal?: RefusalOptions
  /** For services that copy, move or exchange the database file: no transaction can be around them. */
  onWholeFile?: true
  /** For services that refuse impossible dates in words of their own. */
  hasDateWords?: true
  /** The fields whose numbers the service refuses in words of its own, where they cannot be read. */
  numberWords?: readonly string[]
}

/** A service that may find no record says what is answered then; otherwise its absence would pass for one. */
type Options<T> = undefined extends T
  ? [Extract<T, object>] extends [never]
    ? [EndpointOptions<T>?]
    : [EndpointOptions<T> & Required<Pick<EndpointOptions<T>, 'missing'>>]
  : [EndpointOptions<T>?]

let asideTo: (ctx: Ctx) => string | undefined = () => undefined

/** Takes what finds something to be read besides a success. The ledger knows in which year its user has written. */
export function heedSuccesses(find: typeof asideTo): void {
  asideTo = find
}

/**
 * Makes a route's work of a service call: sends its result in the envelope and turns an error into its answer.
 */
export function endpoint<T>(
  service: (ctx: Ctx) => T | Promise<T>,
  ...[
    { status = 200, data, message, missing, refusal, onWholeFile, hasDateWords, numberWords } = {},
  ]: Options<T>
): Run {
  const tell = (ctx: Ctx, result: T): Success | null => {
    if (missing !== undefined && (result === undefined || result === null)) return null
    const text = typeof message === 'function' ? message(result) : message
    return { data: data ? data(result) : result, message: text, status, aside: asideTo(ctx) }
  }
  const run = async (ctx: Ctx) => {
    // A service that sends a file or a stream has answered already.
    const hasAnswered = () => ctx.res.headersSent
    try {
      // Whoever takes back a change whose answer was lost has changed something. A record that is gone is a matter of its
      // service.
      const unchanged = ctx.isUnchanged && !(await wasAnswered(ctx)) && (await ctx.readRecord?.())
      if (unchanged) return await sendAnswer(ctx.res, { data: unchanged, message: textOf(message) })
      const success = await answerOnce(ctx, {
        call: () => {
          assertNamesEnd(ctx.body)
          if (!hasDateWords) for (const filter of Object.entries(ctx.query)) assertDateExists(...filter)
          assertUnchanged(ctx)
          testWhenRead(ctx, (field, value) => {
            if (!hasDateWords) assertDateExists(field, value)
            assertTextEnds(field, value)
            if (!numberWords?.includes(field)) assertNumberRead(field, value)
            return codeRead(field, value)
          })
          return service(ctx)
        },
        tell: (result) => (hasAnswered() ? null : tell(ctx, result)),
        onWholeFile,
      })
      if (hasAnswered()) return
      if (success) await sendAnswer(ctx.res, { ...success, data: await asAskedFor(ctx, success.data) })
      else sendNotFound(ctx.res, typeof missing === 'function' ? missing(ctx) : missing)
    } catch (error) {
      if (error instanceof Postponed) throw error
      const reworded = refusal && error instanceof Refusal
      sendFailure(ctx, reworded ? new Refusal(error.message, refusal) : error)
    }
  }
  return Object.assign(run, { read: service })
}

function testWhenRead(ctx: Ctx, test: FieldTest): void {
  const [body, bodyList] = [testedWhenRead(ctx.body, test), testedWhenRead(ctx.bodyList, test)]
  const filters = Object.entries(ctx.query).map(([name, value]) => [name, codeRead(name, value)])
  Object.assign(ctx, { body, bodyList, query: Object.fromEntries(filters) })
}

const LONGEST_NAME = 500

/**
 * The name of a record stands in every row that belongs to it: an endless one makes lists that nobody can load. Settings are
 * kept by the names of their fields.
 */
function assertNamesEnd(body: Ctx['body']): void {
  for (const [field, value] of Object.entries(body ?? {}))
    if (isEndless(field) || (isEndless(value) && /name|code|title|number/i.test(field)))
      throw new Refusal(`أحد الأسماء أو الأكواد أطول من ${LONGEST_NAME} حرف.`)
}

const isEndless = (value: unknown): boolean => typeof value === 'string' && value.length > LONGEST_NAME

/** Nobody types so much into a form, and whoever opens a list loads all that stands in its records. */
const LONGEST_TEXT = 10_000

const WRITTEN_BY_PEOPLE =
  /name|code|title|number|note|description|address|reason|detail|memo|comment|message|phone|email|unit|category|reference/i

function assertTextEnds(field: string, value: unknown): void {
  if (typeof value === 'string' && value.length > LONGEST_TEXT && WRITTEN_BY_PEOPLE.test(field))
    throw new Refusal(`النص في الحقل (${translateField(field)}) أطول من ${LONGEST_TEXT} حرف.`)
}

/** A page that keeps a list says which version it holds, and then gets what has changed since. */
function asAskedFor(ctx: Ctx, result: unknown): unknown {
  const held = ctx.req.headers['x-list-version']
  if (ctx.method !== 'GET' || typeof held !== 'string') return result
  if (result instanceof LongList) return partAskedFor(ctx, result, held)
  return Array.isArray(result) ? changesSince(held, result) : result
}

/** Tells the user of a refusal; a defect is logged, and its wording stays here. */
export function sendFailure(ctx: Ctx, error: unknown): void {
  // Nobody is there any more to hear of a refusal, or he has heard of it.
  if (error instanceof Refusal && (ctx.res.closed || ctx.res.writableEnded)) return
  // Half an answer must not pass for a whole one.
  if (ctx.res.headersSent) {
    console.error(`[Server] The answer to ${ctx.method} ${ctx.path} broke off:`, error)
    ctx.res.destroy()
    return
  }
  if (error instanceof Refusal) {
    const { message, status, code, details, remedy } = error
    const facts = code || details ? { ...details, ...(code ? { code } : {}) } : null
    sendError(ctx.res, message, status, facts, remedy)
    return
  }
  console.error(`[Server] ${ctx.method} ${ctx.path} failed:`, error)
  const [, trouble = ''] = /^SQLITE_([A-Z]+)/.exec((error as { code?: string } | null)?.code ?? '') ?? []
  sendError(ctx.res, OF_THE_DISK[trouble] ?? UNEXPECTED, 500, 'INTERNAL_ERROR')
}

const UNEXPECTED = 'حدث خطأ غير متوقع في الخادم. يرجى المحاولة مرة أخرى.'

const DAMAGED =
  'قاعدة بيانات المنشأة تالفة. أعد تشغيل البرنامج على جهاز الخادم، فإن عاد الخطأ فاستعد أحدث نسخة احتياطية.'

/** Whoever tries again what the disk refuses is told the same for ever, so he hears the reason. */
const OF_THE_DISK: Readonly<Record<string, string>> = {
  FULL: 'لم يُحفظ شيء، لأن القرص الذي عليه بيانات المنشأة امتلأ. يرجى إخلاء مساحة عليه ثم إعادة المحاولة.',
  IOERR: 'تعذرت القراءة من القرص الذي عليه بيانات المنشأة أو الكتابة عليه. يرجى التأكد من أنه موصول وسليم.',
  CORRUPT: DAMAGED,
  NOTADB: DAMAGED,
}
