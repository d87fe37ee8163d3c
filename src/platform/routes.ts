import { checkClockDrift, nowUnix, nowUtc } from '../../core/dates.ts'
import type { Ctx } from '../http/context.ts'
import { endpoint } from '../http/endpoint.ts'
import { row } from '../http/routes.ts'

/** What anybody may ask, signed in or not. */
export const publicRows = [
  row('GET', 'health', [], endpoint(getHealth)),
  row(
    'GET',
    'public/time',
    [],
    endpoint(getTime, { message: 'Server authoritative time retrieved successfully' }),
  ),
]

function getHealth() {
  return {
    status: 'HEALTHY',
    timestamp: nowUtc(),
    service: 'VUVIDAZUR AZE Local Engine',
    version: '1.0.0-phase1',
  }
}

function getTime({ clientTimezone, clientDeviceTime }: Ctx) {
  const utc = nowUtc()
  return {
    utc,
    unix: nowUnix(),
    serverTimezone: 'UTC',
    clientTimezone,
    drift: clientDeviceTime ? checkClockDrift(clientDeviceTime, utc) : null,
  }
}
