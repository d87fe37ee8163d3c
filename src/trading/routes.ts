import type { Row } from '../http/routes.ts'

export const salesRows: Row[] = []
export const purchaseRows: Row[] = []
export const voucherRows: Row[] = []
