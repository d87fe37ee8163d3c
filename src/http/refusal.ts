export interface RefusalOptions {
  status?: number
  /** Upper-case code for callers that must tell refusals apart. */
  code?: string
  /** Further facts; clients see them in development mode only. */
  details?: Record<string, unknown>
  /** What a page needs to offer a way out, which it knows by the code. */
  remedy?: object
}

/**
 * What a user is told when something cannot be done. Throw it before the first write. Any other error that
 * reaches a route is a defect: it is logged with its stack, and the user learns only that something went wrong.
 */
export class Refusal extends Error {
  readonly status: number
  readonly code: string | undefined
  readonly details: Record<string, unknown> | undefined
  readonly remedy: object | undefined

  constructor(message: string, { status = 400, code, details, remedy }: RefusalOptions = {}) {
    super(message)
    this.name = 'Refusal'
    this.status = status
    this.code = code
    this.details = details
    this.remedy = remedy
  }
}
