import { authRows } from './access/routes.ts'
import type { Section } from './http/routes.ts'
import { publicRows } from './platform/routes.ts'

/** Everything that the API answers, in the order in which it is tried. */
export const api: readonly Section[] = [
  { prefix: '/api/', rows: [...publicRows, ...authRows] },
  { prefix: '/api/tenant/', rows: [], missing: 'Tenant API endpoint not found.' },
]
