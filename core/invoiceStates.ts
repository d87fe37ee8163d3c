/** Whether a document or voucher is void. Files of earlier versions use either status. */
export const isVoid = ({ status }: { status: string }): boolean => status === 'VOID' || status === 'CANCELLED'

/** Whether an invoice is posted, paid or not. Goods can be returned only while it is. */
export const isPosted = ({ status }: { status: string }): boolean =>
  POSTED_INVOICE.some((posted) => posted === status)

/**
 * The statuses of a posted invoice that is not fully paid. Files of earlier versions use either of the
 * partial ones.
 */
export const UNPAID_INVOICE = ['POSTED', 'PARTIAL', 'PARTIALLY_PAID'] as const

export const POSTED_INVOICE = [...UNPAID_INVOICE, 'PAID'] as const
