import type { Row } from '../http/routes.ts'

export const dashboardRows: Row[] = []
