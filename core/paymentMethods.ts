import { PAYMENT_ACCOUNT_KINDS } from './choices.ts'

interface PaymentMethod {
  id: string
  name: string
  /** Which accounts the money goes to or comes from. */
  account: keyof typeof PAYMENT_ACCOUNT_KINDS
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

/** The method of a payment. Payments without a known method are in cash. */
export const paymentMethodOf = (id: unknown): PaymentMethod => findPaymentMethod(id) ?? CASH

/** Whether the category says that an account is a cash box or a bank account. */
export const isPaymentAccountKind = (category: unknown): boolean =>
  Object.hasOwn(PAYMENT_ACCOUNT_KINDS, String(category))

/**
 * Whether an account with this category takes part in payments by this method. An account that is neither a cash box nor
 * a bank account fits every method.
 */
export const fitsPaymentMethod = (category: unknown, method: unknown): boolean =>
  !isPaymentAccountKind(category) || category === paymentMethodOf(method).account
