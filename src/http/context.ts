import type { IncomingMessage, ServerResponse } from 'node:http'
import type { Company, Role, SessionDetails, SessionUser } from '../access/types.ts'
import { type Approval, extractManagerApproval } from './approval.ts'
import { getClientIp } from './clientAddress.ts'
import { Refusal } from './refusal.ts'

export interface CtxFacts {
  req: IncomingMessage
  res: ServerResponse
  path: string
  query?: URLSearchParams
  /** The parsed JSON body; anything but a record counts as an empty one. */
  body?: unknown
}

const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

/** Most paths name one thing by its id; where none does, the id is empty. */
export type PathParams = { id: string; [name: string]: string }

/**
 * One request on its way through the server: what it asks, who asks it and what day it is there. Services take
 * it as their first argument. `user` and `companyId` can be relied on: without them the request is refused.
 */
export class Ctx {
  readonly req: IncomingMessage
  readonly res: ServerResponse
  readonly method: string
  readonly path: string
  readonly query: Record<string, string | undefined>
  readonly body: Record<string, unknown>
  /** The body of the few requests that send a list instead of a record. */
  readonly bodyList: readonly unknown[] | undefined
  /** What the page has read of the record that it changes, as far as it must still say so. */
  readonly asRead: Readonly<Record<string, unknown>> | undefined
  /**
   * Whether the page says that its form differs in nothing from the stored record: then nothing is written, and the record
   * is the answer. Whoever may only add or delete records must not read them that way.
   */
  readonly isUnchanged: boolean
  /** Reads the record at the address of this request, as a page does. */
  readRecord: (() => unknown) | undefined
  /** The parts of the path that the matched row names, as they arrived. */
  params: PathParams = { id: '' }

  session: SessionDetails | null = null
  token: string | null = null
  /** Why a session that exists does not count. */
  authError: { statusCode: number; code: string; message: string } | null = null

  /** The zone in which this request's local times are read and written. */
  clientTimezone = 'Africa/Cairo'
  clientDeviceTime: string | null = null
  /** The day that counts as today for this request, `YYYY-MM-DD`. */
  clientLocalDate = ''

  /** The days of what this request writes into the books. Of a document that is moved to another day, that one alone. */
  writtenDays = new Set<string>()

  #approval: Approval | undefined

  constructor({ req, res, path, query, body }: CtxFacts) {
    this.req = req
    this.res = res
    this.method = req.method ?? 'GET'
    this.path = path
    this.query = query ? Object.fromEntries([...query].reverse()) : {}
    const { asRead, isUnchanged, ...sent } = isRecord(body) ? body : {}
    this.body = sent
    this.asRead = isRecord(asRead) ? asRead : undefined
    this.isUnchanged = isUnchanged === true && this.method === 'PUT'
    this.bodyList = Array.isArray(body) ? body : undefined
  }

  get user(): SessionUser {
    if (!this.session) throw new Refusal('يرجى تسجيل الدخول أولاً.', { status: 401, code: 'UNAUTHORIZED' })
    return this.session.user
  }

  /** The company whose books this request works on. Platform administrators have none. */
  get companyId(): string {
    const id = this.user.company_id
    if (!id) throw new Refusal('هذا الإجراء متاح لحسابات الشركات فقط.', { status: 403, code: 'NO_COMPANY' })
    return id
  }

  get company(): Company | null {
    return this.session?.company ?? null
  }

  get roles(): Role[] {
    return this.session?.roles ?? []
  }

  get permissions(): string[] {
    return this.session?.permissions ?? []
  }

  /** A manager's consent, as far as the request carries one. */
  get approval(): Approval {
    this.#approval ??= extractManagerApproval(this.body, this.req.headers)
    return this.#approval
  }

  /** Where the request comes from, for the audit trail and for whoever counts wrong passwords. */
  get ipAddress(): string {
    return getClientIp(this.req)
  }

  get userAgent(): string {
    return this.req.headers['user-agent'] ?? 'Browser'
  }
}
