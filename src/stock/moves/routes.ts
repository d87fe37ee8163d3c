import type { Row } from '../../http/routes.ts'

export const moveRows: Row[] = []
export const moveReportRows: Row[] = []
