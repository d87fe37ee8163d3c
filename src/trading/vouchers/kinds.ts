import { SIDES, type TradeSide } from '../sides.ts'

/** What a voucher is in itself: money that comes in, or money that goes out. */
interface VoucherType {
  type: TradeSide['voucher']
  prefix: string
  module: TradeSide['module']
}

/** What a voucher is for. */
export interface VoucherKind extends VoucherType {
  /** Whether its party is a customer or a supplier. */
  side: TradeSide
  /** Whether it pays invoices. The others give back what has been paid for returned goods. */
  settles: boolean
  /** Begins the description of its entry. */
  entryTitle: string
  /** Said when it names neither a party nor an account. */
  missing: string
}

const RECEIPT: VoucherType = { type: 'CUSTOMER_RECEIPT', prefix: 'REC-', module: 'SALES' }
const PAYMENT: VoucherType = { type: 'SUPPLIER_PAYMENT', prefix: 'PAY-', module: 'PURCHASING' }

const KINDS: readonly VoucherKind[] = [
  {
    ...RECEIPT,
    side: SIDES.sales,
    settles: true,
    entryTitle: 'سند قبض وتحصيل',
    missing: 'يجب تحديد الحساب المالي أو العميل لسند القبض.',
  },
  {
    ...PAYMENT,
    side: SIDES.purchase,
    settles: true,
    entryTitle: 'سند صرف وسداد',
    missing: 'يجب تحديد الحساب المالي أو المورد لسند الصرف.',
  },
  {
    ...PAYMENT,
    side: SIDES.sales,
    settles: false,
    entryTitle: 'سند صرف رد نقدية لمردود مبيعات',
    missing: 'يجب تحديد العميل أو الحساب المالي لسند رد نقدية مردود المبيعات.',
  },
  {
    ...RECEIPT,
    side: SIDES.purchase,
    settles: false,
    entryTitle: 'سند قبض استرداد نقدي لمردود مشتريات',
    missing: 'يجب تحديد المورد أو الحساب المالي لسند استرداد مردود المشتريات.',
  },
]

/** What tells the kind of a voucher, as it is stored or asked for. */
export interface KindMarks {
  type: string
  return_type?: string | null
  party_type?: string | null
}

export const partyTypeOf = ({ party }: TradeSide): string => party.toUpperCase()

/** The kind of a voucher; nothing if its type is none. */
export function findKind({ type, return_type, party_type }: KindMarks): VoucherKind | undefined {
  const ofType = KINDS.filter((kind) => kind.type === type)
  const refund = ofType.find(
    ({ settles, side }) =>
      !settles && (return_type === side.returns.type || party_type === partyTypeOf(side)),
  )
  return refund ?? ofType.find(({ settles }) => settles)
}
