import type { Row } from '../../http/routes.ts'

/** What administrators have done, and what was kept from them. */
export const auditRows: Row[] = []
