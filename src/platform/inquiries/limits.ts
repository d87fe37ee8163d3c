/**
 * Limits the number of inquiries from one address, so that it cannot fill the inbox. Only stored inquiries
 * count.
 */
import { wholeNumber } from '../../../core/numbers.ts'
import { platformInquiriesDb } from '../../db/central.ts'

const setting = (name: string, usual: number): number => {
  const value = wholeNumber(process.env[name]) ?? 0
  return value > 0 ? value : usual
}

export const RATE_LIMIT_POLICY = {
  getWindowMinutes: () => setting('INQUIRY_RATE_LIMIT_WINDOW_MINUTES', 15),
  getMaxSubmissions: () => setting('INQUIRY_RATE_LIMIT_MAX', 10),
  getDevMaxSubmissions: () => setting('INQUIRY_RATE_LIMIT_DEV_MAX', 100),

  /** These get the higher limit, because developers and tests send more inquiries than visitors do. */
  isLocalOrDev: (ip: string): boolean =>
    ['development', 'test', ''].includes(process.env.NODE_ENV ?? '') ||
    ['127.0.0.1', '::1', 'localhost'].includes(ip),

  getEffectiveLimit: (ip: string): number =>
    RATE_LIMIT_POLICY.isLocalOrDev(ip)
      ? RATE_LIMIT_POLICY.getDevMaxSubmissions()
      : RATE_LIMIT_POLICY.getMaxSubmissions(),
}

export interface RateLimitStatus {
  ip: string
  count: number
  limit: number
  remaining: number
  windowMinutes: number
  isLimited: boolean
}

export function getRateLimitStatus(ip: string): RateLimitStatus | null {
  if (!ip) return null
  const windowMinutes = RATE_LIMIT_POLICY.getWindowMinutes()
  const limit = RATE_LIMIT_POLICY.getEffectiveLimit(ip)
  const { count } = platformInquiriesDb.get<{ count: number }>(
    `SELECT COUNT(*) AS count FROM inquiry_rate_limits
     WHERE ip_address = ? AND submitted_at BETWEEN datetime('now', ?) AND datetime('now')`,
    ip,
    `-${windowMinutes} minutes`,
  ) as { count: number }
  return { ip, count, limit, remaining: Math.max(0, limit - count), windowMinutes, isLimited: count >= limit }
}

/** Returns the number of inquiries that had counted. */
export const resetRateLimit = (ip: string): number =>
  platformInquiriesDb.run('DELETE FROM inquiry_rate_limits WHERE ip_address = ?', ip).changes

export function forgetOldSubmissions(): void {
  try {
    platformInquiriesDb.run("DELETE FROM inquiry_rate_limits WHERE submitted_at < datetime('now', '-1 day')")
  } catch (error) {
    console.warn('[Inquiries] Old submissions not removed:', (error as Error).message)
  }
}
