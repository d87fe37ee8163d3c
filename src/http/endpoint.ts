import { translateField } from '../../core/audit/vocabulary.ts'
import { textOf } from '../../core/text.ts'
import { isDiskFull } from '../db/files.ts'
import { LongList } from '../db/longList.ts'
import { withLatinDigits } from './codes.ts'
import type { Ctx } from './context.ts'
import { assertDateExists } from './dates.ts'
import { sendError, sendNotFound } from './envelope.ts'
import { answerOnce, type Success, wasAnswered } from './formAnswers.ts'
import { changesSince } from './listChanges.ts'
import { requestedPart } from './listParts.ts'
import { sendAnswer } from './longAnswer.ts'
import { assertValidNumber } from './numbers.ts'
import { Refusal, type RefusalOptions } from './refusal.ts'
import { checkedOnRead, type FieldTest } from './requestFields.ts'
import { Postponed } from './requestScheduling.ts'
import type { Handler } from './routes.ts'
import { assertStillAsRead } from './unchanged.ts'

export interface EndpointOptions<T> {
  /** 200 by default. */
  status?: number
  /** Selects what is sent of the result. */
  data?: (result: T) => unknown
  /** The success message, unless the result contains one. */
  message?: string | null | ((result: T) => string)
  /** The message of the 404 response if the service returns nothing. */
  missing?: string | ((ctx: Ctx) => string)
  /** Overrides status and code of the service's refusals. */
  refusal?: RefusalOptions
  /** For services that copy, move or replace the database file, which is impossible in a transaction. */
  onWholeFile?: true
  /** For services with their own message for invalid dates. */
  hasOwnDateMessage?: true
  /** Fields for whose invalid numbers the service has its own message. */
  fieldsWithOwnMessage?: readonly string[]
}

/** Requires `missing` if the service can return nothing. Otherwise that would be sent as a success. */
type Options<T> = undefined extends T
  ? [Extract<T, object>] extends [never]
    ? [EndpointOptions<T>?]
    : [EndpointOptions<T> & Required<Pick<EndpointOptions<T>, 'missing'>>]
  : [EndpointOptions<T>?]

let findHint: (ctx: Ctx) => string | undefined = () => undefined

/**
 * Registers the function that adds a hint (`aside`) to successful responses. The ledger uses it to tell users
 * that they have posted to another fiscal year than the one shown.
 */
export function setHintFinder(find: typeof findHint): void {
  findHint = find
}

/**
 * Turns a service into a route handler, which validates the request's fields, calls the service, and
 * sends its result or error.
 */
export function endpoint<T>(
  service: (ctx: Ctx) => T | Promise<T>,
  ...[
    {
      status = 200,
      data,
      message,
      missing,
      refusal,
      onWholeFile,
      hasOwnDateMessage,
      fieldsWithOwnMessage,
    } = {},
  ]: Options<T>
): Handler {
  const toSuccess = (ctx: Ctx, result: T): Success | null => {
    if (missing !== undefined && (result === undefined || result === null)) return null
    const text = typeof message === 'function' ? message(result) : message
    const aside = [findHint(ctx), ...ctx.hints].filter(Boolean).join(' ') || undefined
    return { data: data ? data(result) : result, message: text, status, aside }
  }
  const run = async (ctx: Ctx) => {
    // The service may have sent a file or a stream itself.
    const hasAnswered = () => ctx.res.headersSent
    try {
      // Processes the request normally if the same form was answered before, because the record may have
      // changed since the page compared it, and if the record does not exist, because the service reports that.
      const storedRecord = ctx.isUnchanged && !(await wasAnswered(ctx)) && (await ctx.readRecord?.())
      if (storedRecord) return await sendAnswer(ctx.res, { data: storedRecord, message: textOf(message) })
      const success = await answerOnce(ctx, {
        call: () => {
          assertShortNames(ctx.body)
          if (!hasOwnDateMessage) for (const filter of Object.entries(ctx.query)) assertDateExists(...filter)
          assertStillAsRead(ctx)
          checkFieldsOnRead(ctx, (field, value) => {
            if (!hasOwnDateMessage) assertDateExists(field, value)
            assertShortText(field, value)
            if (!fieldsWithOwnMessage?.includes(field)) assertValidNumber(field, value)
            return withLatinDigits(field, value)
          })
          return service(ctx)
        },
        toSuccess: (result) => (hasAnswered() ? null : toSuccess(ctx, result)),
        onWholeFile,
      })
      if (hasAnswered()) return
      if (success) await sendAnswer(ctx.res, { ...success, data: await withoutKnownRows(ctx, success.data) })
      else sendNotFound(ctx.res, typeof missing === 'function' ? missing(ctx) : missing)
    } catch (error) {
      if (error instanceof Postponed) throw error
      const reworded = refusal && error instanceof Refusal
      sendFailure(ctx, reworded ? new Refusal(error.message, refusal) : error)
    }
  }
  return Object.assign(run, { read: service })
}

function checkFieldsOnRead(ctx: Ctx, test: FieldTest): void {
  const filters = Object.entries(ctx.query).map(([name, value]) => [name, withLatinDigits(name, value)])
  Object.assign(ctx, {
    body: checkedOnRead(ctx.body, test),
    bodyList: checkedOnRead(ctx.bodyList, test),
    query: Object.fromEntries(filters),
  })
}

const MAX_NAME_LENGTH = 500

/**
 * Names appear in every row that refers to the record, so an extremely long one would make lists too large to
 * load. Field names are checked as well, because settings are stored under them.
 */
function assertShortNames(body: Ctx['body']): void {
  for (const [field, value] of Object.entries(body ?? {}))
    if (isTooLong(field) || (isTooLong(value) && /name|code|title|number/i.test(field)))
      throw new Refusal(`أحد الأسماء أو الأكواد أطول من ${MAX_NAME_LENGTH} حرف.`)
}

const isTooLong = (value: unknown): boolean => typeof value === 'string' && value.length > MAX_NAME_LENGTH

/** Far more than anyone types into a form. Longer texts would make lists too large to load. */
const MAX_TEXT_LENGTH = 10_000

const TEXT_FIELD =
  /name|code|title|number|note|description|address|reason|detail|memo|comment|message|phone|email|unit|category|reference/i

function assertShortText(field: string, value: unknown): void {
  if (typeof value === 'string' && value.length > MAX_TEXT_LENGTH && TEXT_FIELD.test(field))
    throw new Refusal(`النص في الحقل (${translateField(field)}) أطول من ${MAX_TEXT_LENGTH} حرف.`)
}

/** If the page already has a version of a list, sends only the changes since that version. */
function withoutKnownRows(ctx: Ctx, result: unknown): unknown {
  const held = ctx.req.headers['x-list-version']
  if (ctx.method !== 'GET' || typeof held !== 'string') return result
  if (result instanceof LongList) return requestedPart(ctx, result, held)
  return Array.isArray(result) ? changesSince(held, result) : result
}

/** Sends a refusal to the user. Other errors are logged, and the user gets a general message. */
export function sendFailure(ctx: Ctx, error: unknown): void {
  // The client has disconnected or already has its response.
  if (error instanceof Refusal && (ctx.res.closed || ctx.res.writableEnded)) return
  // Closes the connection, so that the client does not take a partial response for a complete one.
  if (ctx.res.headersSent) {
    console.error(`[Server] The answer to ${ctx.method} ${ctx.path} broke off:`, error)
    ctx.res.destroy()
    return
  }
  if (error instanceof Refusal) {
    const { message, status, code, details, remedy } = error
    const sentDetails = code || details ? { ...details, ...(code ? { code } : {}) } : null
    sendError(ctx.res, message, status, sentDetails, remedy)
    return
  }
  console.error(`[Server] ${ctx.method} ${ctx.path} failed:`, error)
  const [, sqliteError = ''] = /^SQLITE_([A-Z]+)/.exec((error as { code?: string } | null)?.code ?? '') ?? []
  const message = DISK_ERRORS[isDiskFull(error) ? 'FULL' : sqliteError] ?? UNEXPECTED
  sendError(ctx.res, message, 500, 'INTERNAL_ERROR')
}

const UNEXPECTED = 'حدث خطأ غير متوقع في الخادم. يرجى المحاولة مرة أخرى.'

const DAMAGED =
  'قاعدة بيانات المنشأة تالفة. أعد تشغيل البرنامج على جهاز الخادم، فإن عاد الخطأ فاستعد أحدث نسخة احتياطية.'

/** Messages for database errors that persist on a retry, by SQLite error code. */
const DISK_ERRORS: Readonly<Record<string, string>> = {
  FULL: 'لم يُحفظ شيء، لأن القرص الذي عليه بيانات المنشأة امتلأ. يرجى إخلاء مساحة عليه ثم إعادة المحاولة.',
  IOERR: 'تعذرت القراءة من القرص الذي عليه بيانات المنشأة أو الكتابة عليه. يرجى التأكد من أنه موصول وسليم.',
  CORRUPT: DAMAGED,
  NOTADB: DAMAGED,
}
