import { assertHasAnyKey } from '../../access/rights.ts'
import type { PermissionKey } from '../../db/permissionCatalogue.ts'
import type { Ctx } from '../../http/context.ts'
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
    side: SIDES.purchases,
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
    side: SIDES.purchases,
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

/** Who records vouchers with customers and with suppliers, and who voids them. The keepers of the books do both. */
const KEYS: Record<TradeSide['name'], Record<'create' | 'cancel', readonly PermissionKey[]>> = {
  sales: {
    create: ['accounting.journal.create', 'sales.collection.create'],
    cancel: ['accounting.journal.cancel', 'sales.collection.delete'],
  },
  purchases: {
    create: ['accounting.journal.create', 'purchasing.invoice.post'],
    cancel: ['accounting.journal.cancel', 'purchasing.invoice.cancel'],
  },
}

/** The keys that open the way to vouchers at all. Which of them a user may touch depends on the voucher. */
export const voucherKeys = (act: 'create' | 'cancel'): PermissionKey[] => [
  ...new Set([...KEYS.sales[act], ...KEYS.purchases[act]]),
]

/** Who may ask what is left to be paid: whoever sees the invoices of a side, or records its money. */
export const openInvoiceKeys = ({ name, permission }: TradeSide): PermissionKey[] => [
  `${permission}.view`,
  ...KEYS[name].create,
]

/** Refuses whoever has to do with the money of the other side only. */
export const assertMayTouch = (ctx: Ctx, { side }: VoucherKind, act: 'create' | 'cancel'): void =>
  assertHasAnyKey(ctx, KEYS[side.name][act])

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
