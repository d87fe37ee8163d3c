import type { Row } from '../../http/routes.ts'

export const notificationRows: Row[] = []
