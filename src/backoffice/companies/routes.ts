import type { Row } from '../../http/routes.ts'

/** The companies of the platform, and the overview of them. */
export const companyRows: Row[] = []
