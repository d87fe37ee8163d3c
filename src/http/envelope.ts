import type { OutgoingHttpHeaders, ServerResponse } from 'node:http'

/** The code of a refusal, or an object with the code and further details. */
export type ErrorDetails = string | Record<string, unknown> | null

export function sendJson(
  res: ServerResponse,
  status: number,
  value: unknown,
  headers: OutgoingHttpHeaders = {},
): void {
  const text = JSON.stringify(value)
  res.writeHead(status, {
    'Content-Type': 'application/json; charset=utf-8',
    'Content-Length': Buffer.byteLength(text),
    ...headers,
  })
  res.end(text)
}

export function sendSuccess(
  res: ServerResponse,
  data: unknown = {},
  message: string | null = 'Success',
  status = 200,
  aside?: string,
): void {
  sendJson(res, status, { success: true, message, aside, data })
}

export function sendError(
  res: ServerResponse,
  message: string | null = 'Something went wrong. Please try again.',
  status = 500,
  details: ErrorDetails = null,
  remedy?: object,
): void {
  const code = typeof details === 'string' ? details : details?.code
  sendJson(res, status, {
    success: false,
    message,
    error: message,
    ...(code ? { code } : {}),
    ...(remedy ? { remedy } : {}),
    ...(details && process.env.NODE_ENV === 'development' ? { details } : {}),
  })
}

/** Creates a function that sends an error with this status and, by default, this message. */
const sender =
  (status: number, usual: string) =>
  (res: ServerResponse, message: string | null = usual, details: ErrorDetails = null): void =>
    sendError(res, message, status, details)

export const sendUnauthorized = sender(401, 'Authentication required or session expired.')
export const sendForbidden = sender(403, 'Access Denied: You do not have permission to perform this action.')
export const sendNotFound = sender(404, 'Requested resource not found.')
