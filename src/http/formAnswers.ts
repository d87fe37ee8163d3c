/**
 * Prevents a form from being processed twice. The page sends the same key with each attempt until it has
 * received a response. The first response is stored in the same transaction as the form's data, and further
 * attempts with that key get the stored response.
 */
import { createCipheriv, createDecipheriv, createHash, createHmac } from 'node:crypto'
import { positiveOrZero } from '../../core/numbers.ts'
import { isolateLeftToRight, textOf } from '../../core/text.ts'
import { centralDb, type Db, db } from '../db/connections.ts'
import type { Ctx } from './context.ts'
import { Refusal, type RefusalOptions } from './refusal.ts'

/** The response of a successful request. */
export interface Success {
  data?: unknown
  message?: string | null
  status?: number
  /** A further hint for the user. */
  aside?: string
}

/**
 * A form sent with a key. The stored response is encrypted with the key, so only the page that sent the form
 * can read it. The fingerprint depends on the key too, so that the content cannot be guessed from it.
 */
interface Form {
  id: string
  /**
   * How long the form had been open when it was sent, in milliseconds. It tells a later
   * attempt from an earlier one.
   */
  age: number
  file: Db
  companyId: string | null
  userId: string
  fingerprint: string
  secret: Buffer
}

const DAY_MS = 86_400_000

/**
 * How long responses and keys are kept. Measured in running time of the server, because a corrected clock
 * would expire them at once. The key is kept longer than the response, because a form can stay open over a
 * holiday: the user then still learns that it was saved, and under which number.
 */
const ANSWER_KEPT_MS = 2 * DAY_MS
const KEY_KEPT_MS = 31 * DAY_MS

/**
 * How long a refusal is kept. An earlier attempt may still be under way when the user has long entered the
 * data again, and it must not be processed then.
 */
const REFUSAL_KEPT_MS = 600_000

/** The number of refusals kept per user. Only a program would exceed it in that time. */
const MAX_REFUSALS_PER_USER = 100

/**
 * Refusals can quote the request. Only a program sends texts of this length, and keeping them
 * would fill the memory.
 */
const MAX_REFUSAL_LENGTH = 20_000

interface Attempt extends Pick<Form, 'userId' | 'fingerprint' | 'age'> {
  refusal: Promise<KeptRefusal | undefined>
  /** Deletes the refusal after `REFUSAL_KEPT_MS`. */
  timer?: NodeJS.Timeout
}

/**
 * Only the data of a refusal, because the error object would keep the whole request in memory
 * through its stack trace.
 */
type KeptRefusal = RefusalOptions & Pick<Refusal, 'message'>

/** Forms that are being processed asynchronously, and forms that were refused recently, by their id. */
const attempts = new Map<string, Attempt>()

export interface Work<T> {
  call(): T | Promise<T>
  /**
   * Builds the response from the service's result. Null if the service found nothing or has responded itself.
   */
  toSuccess(result: T): Success | null
  /** Whether the service works on the whole database file, which is impossible in a transaction. */
  onWholeFile?: boolean
}

/** Processes a request, or returns the stored response if the form was processed before. */
export async function answerOnce<T>(ctx: Ctx, work: Work<T>): Promise<Success | null> {
  const form = formOf(ctx)
  if (!form) return work.toSuccess(await work.call())
  while (attempts.has(form.id)) await awaitEarlierAttempt(form)
  const kept = keptAnswer(form)
  if (kept) return kept
  const { answer, later, refusal } = work.onWholeFile
    ? { later: work.call() }
    : answerInTransaction(form, work)
  if (answer !== undefined) return answer
  return answerAsync(form, work, refusal ? Promise.reject(refusal) : (later as T | Promise<T>))
}

/** Whether this form was already processed successfully. Throws if its content was different then. */
export async function wasAnswered(ctx: Ctx): Promise<boolean> {
  const form = formOf(ctx)
  while (form && attempts.has(form.id)) await awaitEarlierAttempt(form)
  return form !== undefined && keptAnswer(form) !== undefined
}

/**
 * Waits for an earlier attempt with the same key. If that was refused, this one is refused too, unless the
 * user has changed the form since.
 */
async function awaitEarlierAttempt({ id, fingerprint, age }: Form): Promise<void> {
  const earlier = attempts.get(id)
  const refusal = await earlier?.refusal
  if (!earlier || !refusal) return
  if (earlier.fingerprint === fingerprint || age < earlier.age) throw new Refusal(refusal.message, refusal)
  forget(id, earlier)
}

/** The response of a synchronous service, the promise of an asynchronous one, or a refusal. */
interface Outcome<T> {
  answer?: Success | null
  later?: T | Promise<T>
  refusal?: Refusal
}

function answerInTransaction<T>(form: Form, work: Work<T>): Outcome<T> {
  return form.file.commitTogether(() => {
    try {
      const result = work.call()
      if (result instanceof Promise) return { later: result }
      const answer = work.toSuccess(result)
      if (answer) storeAnswer(form, answer)
      return { answer }
    } catch (error) {
      // Returned, not thrown, so that the transaction is committed. It may contain records such as a
      // failed password attempt.
      if (error instanceof Refusal) return { refusal: error }
      throw error
    }
  })
}

async function answerAsync<T>(form: Form, work: Work<T>, later: T | Promise<T>): Promise<Success | null> {
  const answering = Promise.resolve(later).then((result) => {
    const answer = work.toSuccess(result)
    if (answer) tryStoreAnswer(form, answer)
    return answer
  })
  const { id, userId, fingerprint, age } = form
  const attempt = { userId, fingerprint, age, refusal: answering.then(() => undefined, refusalToKeep) }
  attempts.set(id, attempt)
  if (await attempt.refusal) keepRefusal(id, attempt)
  else forget(id, attempt)
  return answering
}

/** Keeps only refusals of the form's content. Errors of the server may be gone on the next attempt. */
function refusalToKeep(error: unknown): KeptRefusal | undefined {
  if (!(error instanceof Refusal) || error.status >= 500) return undefined
  const { message, status, code, details, remedy } = error
  const isTooLong = JSON.stringify([message, details, remedy]).length > MAX_REFUSAL_LENGTH
  return isTooLong ? undefined : { message, status, code, details, remedy }
}

/** Must not refer to the request, because the timer would keep it in memory. */
function keepRefusal(id: string, attempt: Attempt): void {
  attempt.timer = setTimeout(forget, REFUSAL_KEPT_MS, id, attempt).unref()
  const refused = [...attempts].filter(([, { userId, timer }]) => timer && userId === attempt.userId)
  if (refused.length > MAX_REFUSALS_PER_USER) forget(...(refused[0] as [string, Attempt]))
}

function forget(id: string, attempt: Attempt): void {
  clearTimeout(attempt.timer)
  if (attempts.get(id) === attempt) attempts.delete(id)
}

function formOf({ req, method, path, query, body, bodyList, session }: Ctx): Form | undefined {
  const key = textOf(req.headers['x-form-key'])
  if (!key || !session) return undefined
  const { id: userId, company_id: companyId } = session.user
  return {
    id: createHash('sha256').update(`${userId} ${key}`).digest('hex'),
    age: positiveOrZero(req.headers['x-form-age']),
    file: companyId ? db : centralDb,
    companyId,
    userId,
    fingerprint: createHmac('sha256', key)
      .update(JSON.stringify([method, path, query, bodyList ?? body]))
      .digest('hex'),
    secret: createHash('sha256').update(key).digest(),
  }
}

function keptAnswer({ id, file, fingerprint, secret }: Form): Success | undefined {
  const kept = file.get<{ fingerprint: string; answer: Buffer; made: string | null }>(
    'SELECT fingerprint, answer, made FROM form_answers WHERE id = ?',
    id,
  )
  if (!kept) return undefined
  const isChanged = kept.fingerprint !== fingerprint
  if (!isChanged && kept.answer.length > 0) return JSON.parse(decrypt(kept.answer, secret))
  const saved = `حُفظ هذا النموذج من قبل${kept.made ? ` برقم ${isolateLeftToRight(kept.made)}` : ''}`
  throw new Refusal(
    isChanged
      ? `${saved} كما أرسلته أول مرة، ولم يصلك رد الخادم حينها. لم يُحفظ ما غيّرته بعد ذلك: أغلق النموذج وراجع السجل المحفوظ، ثم عدّله، أو ألغه وسجّل غيره إن كان لا يقبل التعديل.`
      : `${saved}، ولم يصلك رد الخادم حينها. أغلق النموذج وراجع السجل المحفوظ.`,
    // With this code, the page keeps the form's key.
    { status: 409, code: 'FORM_CHANGED' },
  )
}

/** The part of this process's running time that is already included in `running_ms`. */
let countedUntilMs = 0

function storeAnswer({ id, file, companyId, userId, fingerprint, secret }: Form, answer: Success): void {
  const before =
    file.get<{ ms: number }>('SELECT IFNULL(MAX(running_ms), 0) AS ms FROM form_answers')?.ms ?? 0
  const runningMs = before + Math.floor(performance.now() - countedUntilMs)
  countedUntilMs = performance.now()
  file.run(
    "UPDATE form_answers SET answer = x'' WHERE running_ms >= ? AND running_ms < ?",
    before - ANSWER_KEPT_MS,
    runningMs - ANSWER_KEPT_MS,
  )
  file.run('DELETE FROM form_answers WHERE running_ms < ?', runningMs - KEY_KEPT_MS)
  file.run(
    `INSERT INTO form_answers (id, company_id, user_id, fingerprint, answer, made, running_ms)
     VALUES (?, ?, ?, ?, ?, ?, ?)`,
    id,
    companyId,
    userId,
    fingerprint,
    encrypt(JSON.stringify(answer), secret),
    recordNumberIn(answer),
    runningMs,
  )
}

/** The number of the record that a form has created. Records list their own number before those of others. */
function recordNumberIn({ status, data }: Success): string | undefined {
  const fields = status === 201 ? Object.entries(data ?? {}) : []
  return fields.find(([field, value]) => value && /^(code|sku|\w+_number)$/.test(field))?.[1]
}

/** Does not throw, because the service's work is already committed. At worst the form can be sent twice. */
function tryStoreAnswer(form: Form, answer: Success): void {
  try {
    storeAnswer(form, answer)
  } catch (error) {
    console.warn('[Server] The answer to a form could not be kept:', (error as Error).message)
  }
}

/** A constant nonce is safe here because each key encrypts only one text. */
const NONCE = Buffer.alloc(12)
const TAG_BYTES = 16

function encrypt(text: string, secret: Buffer): Buffer {
  const cipher = createCipheriv('aes-256-gcm', secret, NONCE)
  return Buffer.concat([cipher.update(text, 'utf8'), cipher.final(), cipher.getAuthTag()])
}

function decrypt(sealedText: Buffer, secret: Buffer): string {
  const decipher = createDecipheriv('aes-256-gcm', secret, NONCE)
  decipher.setAuthTag(sealedText.subarray(-TAG_BYTES))
  return decipher.update(sealedText.subarray(0, -TAG_BYTES), undefined, 'utf8') + decipher.final('utf8')
}
