import { execFileSync } from 'node:child_process'
import { getSystemTimezone, mapToIanaTimezone, setSystemTimezone } from '../../core/timezones.ts'

/**
 * Some Windows hosts report UTC in every time zone, but `tzutil` returns the real one. It blocks while it
 * runs, so this is called only once, at the start of the process.
 */
export function resolveHostTimezone(): void {
  if (process.platform !== 'win32' || getSystemTimezone() !== 'UTC') return
  try {
    const answer = execFileSync('tzutil', ['/g'], {
      encoding: 'utf8',
      stdio: ['ignore', 'pipe', 'ignore'],
      timeout: 1500,
      windowsHide: true,
    })
    setSystemTimezone(mapToIanaTimezone(answer) ?? 'UTC')
  } catch {
    // Without an answer the host keeps the zone that the platform reports.
  }
}
