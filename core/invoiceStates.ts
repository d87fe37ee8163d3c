/** Whether a document or a voucher no longer counts. Files of earlier versions know two words for it. */
export const isVoid = ({ status }: { status: string }): boolean => status === 'VOID' || status === 'CANCELLED'

/** Whether an invoice stands in the books, paid or not: as long as it does, goods of it can come back. */
export const isPosted = ({ status }: { status: string }): boolean =>
  BOOKED_INVOICE.some((booked) => booked === status)

/** The states of an invoice that is in the books and not paid. Files of earlier versions know three words for it. */
export const UNPAID_INVOICE = ['POSTED', 'PARTIAL', 'PARTIALLY_PAID'] as const

/** The states of an invoice that is in the books. */
export const BOOKED_INVOICE = [...UNPAID_INVOICE, 'PAID'] as const
