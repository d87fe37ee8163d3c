/**
 * Keeps a form from being carried out twice. Its page sends the same key with it until an answer has arrived. The first
 * answer is kept in the transaction of what the form has written, and whoever sends the key again gets that one.
 */
import { createCipheriv, createDecipheriv, createHash, createHmac } from 'node:crypto'
import { positiveOrZero } from '../../core/numbers.ts'
import { isolated, textOf } from '../../core/text.ts'
import { centralDb, type Db, db } from '../db/connections.ts'
import type { Ctx } from './context.ts'
import { Refusal, type RefusalOptions } from './refusal.ts'

/** What a success says. */
export interface Success {
  data?: unknown
  message?: string | null
  status?: number
  /** What its user should read besides. */
  aside?: string
}

/** A form that has been sent with a key. Only who has the key can read its answer, or try out what it had asked. */
interface Form {
  id: string
  /** How long the form had been open when it was sent. A later try says more. */
  age: number
  file: Db
  companyId: string | null
  userId: string
  fingerprint: string
  secret: Buffer
}

const DAY_MS = 86_400_000

/**
 * How long answers and keys are kept, in running time of the server: a clock that is corrected would make them old at once.
 * A form may stay open over a holiday. Its key then still tells that it was saved, and the number of what it has made.
 */
const ANSWER_KEPT_MS = 2 * DAY_MS
const KEY_KEPT_MS = 31 * DAY_MS

/**
 * How long a refusal is kept. An earlier try may still be on its way, when its user has long entered the same anew: it must
 * not be carried out then.
 */
const REFUSAL_KEPT_MS = 600_000

/** The latest refusals of each user that are kept. Only a program fills in more forms wrongly in that time. */
const MAX_REFUSALS_PER_USER = 100

/** Some refusals quote what was sent. Only a program sends texts of such a length, and they would fill the memory. */
const MAX_REFUSAL_LENGTH = 20_000

interface Waiting extends Pick<Form, 'userId' | 'fingerprint' | 'age'> {
  refusal: Promise<KeptRefusal | undefined>
  /** Runs as long as the refusal is kept. */
  timer?: NodeJS.Timeout
}

/** What a refusal says. The error itself would keep the whole request in memory, by its stack trace. */
type KeptRefusal = RefusalOptions & Pick<Refusal, 'message'>

/** Forms whose services wait for something, and those that were refused. */
const atWork = new Map<string, Waiting>()

export interface Work<T> {
  call(): T | Promise<T>
  /** What the user is told; null when the service has found nothing, or has answered itself. */
  tell(result: T): Success | null
  /** Whether the service works on the database file as a whole, which no transaction can be around. */
  onWholeFile?: boolean
}

/** Does the work of a request, unless it comes from a form that has been answered already. */
export async function answerOnce<T>(ctx: Ctx, work: Work<T>): Promise<Success | null> {
  const form = formOf(ctx)
  if (!form) return work.tell(await work.call())
  while (atWork.has(form.id)) await hearEarlier(form)
  const kept = keptAnswer(form)
  if (kept) return kept
  const { answer, later, refusal } = work.onWholeFile ? { later: work.call() } : answerTogether(form, work)
  if (answer !== undefined) return answer
  return answerLater(form, work, refusal ? Promise.reject(refusal) : (later as T | Promise<T>))
}

/** Whether a form has been answered before, which its page may not know. It is refused if it said something else then. */
export async function wasAnswered(ctx: Ctx): Promise<boolean> {
  const form = formOf(ctx)
  while (form && atWork.has(form.id)) await hearEarlier(form)
  return form !== undefined && keptAnswer(form) !== undefined
}

/**
 * Waits for the one who has sent the form before. What he was refused, this one is refused as well, unless its user has
 * mended it since.
 */
async function hearEarlier({ id, fingerprint, age }: Form): Promise<void> {
  const earlier = atWork.get(id)
  const refusal = await earlier?.refusal
  if (!earlier || !refusal) return
  if (earlier.fingerprint === fingerprint || age < earlier.age) throw new Refusal(refusal.message, refusal)
  forget(id, earlier)
}

interface Outcome<T> {
  answer?: Success | null
  later?: T | Promise<T>
  refusal?: Refusal
}

function answerTogether<T>(form: Form, { call, tell }: Work<T>): Outcome<T> {
  return form.file.together(() => {
    try {
      const result = call()
      if (result instanceof Promise) return { later: result }
      const answer = tell(result)
      if (answer) keep(form, answer)
      return { answer }
    } catch (error) {
      // A refusal undoes nothing: what was noted on the way to it, such as a wrong password, stays.
      if (error instanceof Refusal) return { refusal: error }
      throw error
    }
  })
}

async function answerLater<T>(form: Form, { tell }: Work<T>, later: T | Promise<T>): Promise<Success | null> {
  const answering = Promise.resolve(later).then((result) => {
    const answer = tell(result)
    if (answer) keepIfPossible(form, answer)
    return answer
  })
  const { id, userId, fingerprint, age } = form
  const waiting = { userId, fingerprint, age, refusal: answering.then(() => undefined, refusalIn) }
  atWork.set(id, waiting)
  if (await waiting.refusal) keepRefusal(id, waiting)
  else forget(id, waiting)
  return answering
}

/** What the server could not do may work the next time; only a word about the form itself is an answer to it. */
function refusalIn(error: unknown): KeptRefusal | undefined {
  if (!(error instanceof Refusal) || error.status >= 500) return undefined
  const { message, status, code, details, remedy } = error
  const isTooLong = JSON.stringify([message, details, remedy]).length > MAX_REFUSAL_LENGTH
  return isTooLong ? undefined : { message, status, code, details, remedy }
}

/** Knows nothing of the request, which the timer would otherwise keep in memory. */
function keepRefusal(id: string, waiting: Waiting): void {
  waiting.timer = setTimeout(forget, REFUSAL_KEPT_MS, id, waiting).unref()
  const refused = [...atWork].filter(([, { userId, timer }]) => timer && userId === waiting.userId)
  if (refused.length > MAX_REFUSALS_PER_USER) forget(...(refused[0] as [string, Waiting]))
}

function forget(id: string, waiting: Waiting): void {
  clearTimeout(waiting.timer)
  if (atWork.get(id) === waiting) atWork.delete(id)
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
  if (!isChanged && kept.answer.length > 0) return JSON.parse(opened(kept.answer, secret))
  const saved = `حُفظ هذا النموذج من قبل${kept.made ? ` برقم ${isolated(kept.made)}` : ''}`
  throw new Refusal(
    isChanged
      ? `${saved} كما أرسلته أول مرة، ولم يصلك رد الخادم حينها. لم يُحفظ ما غيّرته بعد ذلك: أغلق النموذج وراجع السجل المحفوظ، ثم عدّله، أو ألغه وسجّل غيره إن كان لا يقبل التعديل.`
      : `${saved}، ولم يصلك رد الخادم حينها. أغلق النموذج وراجع السجل المحفوظ.`,
    // By this code the page keeps the form's key.
    { status: 409, code: 'FORM_CHANGED' },
  )
}

/** Until when the running time of this process has been counted. */
let countedUntilMs = 0

function keep({ id, file, companyId, userId, fingerprint, secret }: Form, answer: Success): void {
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
    sealed(JSON.stringify(answer), secret),
    numberOfMade(answer),
    runningMs,
  )
}

/** The number of the record that a form has made. Records begin with their own, before those of others. */
function numberOfMade({ status, data }: Success): string | undefined {
  const fields = status === 201 ? Object.entries(data ?? {}) : []
  return fields.find(([field, value]) => value && /^(code|sku|\w+_number)$/.test(field))?.[1]
}

/** What has been done stays done; at worst its form is open to a second press. */
function keepIfPossible(form: Form, answer: Success): void {
  try {
    keep(form, answer)
  } catch (error) {
    console.warn('[Server] The answer to a form could not be kept:', (error as Error).message)
  }
}

/** Each key seals one text only, so that all of them may begin alike. */
const START = Buffer.alloc(12)
const TAG_BYTES = 16

function sealed(text: string, secret: Buffer): Buffer {
  const cipher = createCipheriv('aes-256-gcm', secret, START)
  return Buffer.concat([cipher.update(text, 'utf8'), cipher.final(), cipher.getAuthTag()])
}

function opened(sealedText: Buffer, secret: Buffer): string {
  const decipher = createDecipheriv('aes-256-gcm', secret, START)
  decipher.setAuthTag(sealedText.subarray(-TAG_BYTES))
  return decipher.update(sealedText.subarray(0, -TAG_BYTES), undefined, 'utf8') + decipher.final('utf8')
}
