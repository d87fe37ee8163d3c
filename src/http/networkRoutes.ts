import type { Row } from './routes.ts'

export const networkRows: Row[] = []
