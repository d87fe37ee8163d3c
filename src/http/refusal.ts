export interface RefusalOptions {
  status?: number
  /** An upper-case code by which clients recognise the refusal. */
  code?: string
  /** Further data, which is only sent in development mode. */
  details?: Record<string, unknown>
  /** Data by which the page can offer a solution. The page recognises it by the code. */
  remedy?: object
}

/**
 * An error whose message is meant for the user. Throw it before the first write. All other errors count as
 * defects: they are logged, and the user gets a general message.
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
