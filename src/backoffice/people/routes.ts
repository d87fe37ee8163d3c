import type { Row } from '../../http/routes.ts'

/** The people of the companies, and the administrators of the platform. */
export const peopleRows: Row[] = []
