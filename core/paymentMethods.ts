interface PaymentMethod {
  id: string
  name: string
  /** Which accounts the money goes to or comes from. */
  account: 'CASH' | 'BANK'
}

const CASH: PaymentMethod = { id: 'CASH', name: 'نقداً بالخزينة (Cash)', account: 'CASH' }
const BANK: PaymentMethod = { id: 'BANK', name: 'تحويل بنكي (Bank Transfer)', account: 'BANK' }
const CHEQUE: PaymentMethod = { id: 'CHEQUE', name: 'شيك بنكي (Cheque)', account: 'BANK' }
const OUT_OF_CASH = { ...CASH, name: 'نقداً من الخزينة (Cash)' }

/** For invoices, returns and receipts. The first method of each list is the default. */
export const PAYMENT_METHODS: readonly PaymentMethod[] = [CASH, BANK, CHEQUE]
export const EXPENSE_METHODS: readonly PaymentMethod[] = [OUT_OF_CASH, BANK, CHEQUE]
export const SUPPLIER_METHODS: readonly PaymentMethod[] = [BANK, OUT_OF_CASH, CHEQUE]

/** Finds a stored method. "TRANSFER" is another code for a bank transfer, which no page offers. */
export const findPaymentMethod = (id: unknown): PaymentMethod | undefined =>
  id === 'TRANSFER' ? BANK : PAYMENT_METHODS.find((method) => method.id === id)
