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
  /** The parsed JSON body. Anything but an object or array counts as empty. */
  body?: unknown
}

const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

/** Path parameters. `id` is empty if the path has none. */
export type PathParams = { id: string; [name: string]: string }

/**
 * One API request: its content, the session and the current date for the user. Services take it as their
 * first argument. `user` and `companyId` throw a refusal if there is no session or no company.
 */
export class Ctx {
  readonly req: IncomingMessage
  readonly res: ServerResponse
  readonly method: string
  readonly path: string
  readonly query: Record<string, string | undefined>
  readonly body: Record<string, unknown>
  /** Set instead of `body` for the few requests that send an array. */
  readonly bodyList: readonly unknown[] | undefined
  /**
   * The values that the page had read of the record it changes. The change is refused if they are
   * outdated: see `unchanged.ts`.
   */
  readonly asRead: Readonly<Record<string, unknown>> | undefined
  /**
   * Whether the page reports that its form equals the stored record. Then nothing is written, and the
   * response is the record, provided that the user may read it.
   */
  readonly isUnchanged: boolean
  /** Reads the record as GET at this address would. */
  readRecord: (() => unknown) | undefined
  /** The path parameters as sent, without decoding. */
  params: PathParams = { id: '' }

  session: SessionDetails | null = null
  token: string | null = null
  /** Why an existing session was rejected. */
  authError: { statusCode: number; code: string; message: string } | null = null

  /** The time zone for local times in this request. */
  clientTimezone = 'Africa/Cairo'
  clientDeviceTime: string | null = null
  /** Today's date for this request, `YYYY-MM-DD`. */
  clientLocalDate = ''

  /** The dates of everything that this request posts. After a correction, only the document's new date. */
  readonly writtenDays = new Set<string>()
  /** What the user should know or do after this request has succeeded. */
  readonly hints = new Set<string>()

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

  /** The company whose data this request works on. Throws for platform administrators, who have none. */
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

  get approval(): Approval {
    this.#approval ??= extractManagerApproval(this.body, this.req.headers)
    return this.#approval
  }

  /** For corrections: removes all other dates from `writtenDays`. */
  setWrittenDay(date: string): void {
    this.writtenDays.clear()
    this.writtenDays.add(date)
  }

  /** For the audit log, and for counting failed passwords. */
  get ipAddress(): string {
    return getClientIp(this.req)
  }

  get userAgent(): string {
    return this.req.headers['user-agent'] ?? 'Browser'
  }
}
