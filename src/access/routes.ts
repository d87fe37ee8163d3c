import type { Ctx } from '../http/context.ts'
import { endpoint } from '../http/endpoint.ts'
import { Refusal } from '../http/refusal.ts'
import { row } from '../http/routes.ts'
import type { SessionDetails } from './types.ts'

export const authRows = [row('GET', 'auth/me', [], endpoint(getMe))]

function getMe({ session }: Ctx): SessionDetails {
  if (!session) throw new Refusal('Authentication required or session expired.', { status: 401 })
  return session
}
