import type { Ctx } from './context.ts'
import { sendError, sendNotFound, sendSuccess } from './envelope.ts'
import { Refusal, type RefusalOptions } from './refusal.ts'
import type { Run } from './routes.ts'

export interface EndpointOptions<T> {
  /** The status of a success; 200 unless something is created. */
  status?: number
  /** What a success says, if the result itself does not say it. */
  message?: string | null | ((result: T) => string)
  /** What is answered, with status 404, when the service finds nothing. */
  missing?: string
  /** How refusals are answered, whatever status and code the service gives them. */
  refusal?: RefusalOptions
}

/** A service that may find no record says what is answered then; otherwise its absence would pass for one. */
type Options<T> = undefined extends T
  ? [Extract<T, object>] extends [never]
    ? [EndpointOptions<T>?]
    : [EndpointOptions<T> & { missing: string }]
  : [EndpointOptions<T>?]

/**
 * Makes a route's work of a service call: sends its result in the envelope and turns an error into its answer.
 */
export function endpoint<T>(
  call: (ctx: Ctx) => T | Promise<T>,
  ...[{ status = 200, message, missing, refusal } = {}]: Options<T>
): Run {
  return async (ctx) => {
    try {
      const result = await call(ctx)
      // A service that sends a file or a stream has answered already.
      if (ctx.res.headersSent) return
      if (missing !== undefined && (result === undefined || result === null)) {
        sendNotFound(ctx.res, missing)
        return
      }
      const text = typeof message === 'function' ? message(result) : message
      sendSuccess(ctx.res, result, text, status)
    } catch (error) {
      const reworded = refusal && error instanceof Refusal
      sendFailure(ctx, reworded ? new Refusal(error.message, refusal) : error)
    }
  }
}

/** Tells the user of a refusal; a defect is logged, and its wording stays here. */
export function sendFailure(ctx: Ctx, error: unknown): void {
  if (error instanceof Refusal) {
    const { message, status, code, details } = error
    sendError(ctx.res, message, status, code || details ? { ...details, ...(code ? { code } : {}) } : null)
    return
  }
  console.error(`[Server] ${ctx.method} ${ctx.path} failed:`, error)
  sendError(ctx.res, 'حدث خطأ غير متوقع في الخادم. يرجى المحاولة مرة أخرى.', 500, 'INTERNAL_ERROR')
}
