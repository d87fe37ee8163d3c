import type { Row } from '../../http/routes.ts'

export const accountRows: Row[] = []
export const lookupRows: Row[] = []
