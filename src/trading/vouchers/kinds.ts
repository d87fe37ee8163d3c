import { assertHasAnyKey } from '../../access/rights.ts'
import type { PermissionKey } from '../../db/permissionCatalogue.ts'
import type { Ctx } from '../../http/context.ts'
import { SIDES, type TradeSide } from '../sides.ts'

/** The two types of vouchers: money received and money paid. */
interface VoucherType {
  type: TradeSide['voucher']
  prefix: string
  module: TradeSide['module']
}

/** The purposes of vouchers: each type can pay invoices of one side or refund returns of the other. */
export interface VoucherKind extends VoucherType {
  /** Whether its party is a customer or a supplier. */
  side: TradeSide
  /** Whether it pays invoices. Otherwise it refunds a return. */
  paysInvoices: boolean
  /** The beginning of the description of its entry. */
  entryTitle: string
  /** The refusal if neither a party nor an account is named. */
  missing: string
}

const RECEIPT: VoucherType = { type: 'CUSTOMER_RECEIPT', prefix: 'REC-', module: 'SALES' }
const PAYMENT: VoucherType = { type: 'SUPPLIER_PAYMENT', prefix: 'PAY-', module: 'PURCHASING' }

const KINDS: readonly VoucherKind[] = [
  {
    ...RECEIPT,
    side: SIDES.sales,
    paysInvoices: true,
    entryTitle: 'سند قبض وتحصيل',
    missing: 'يجب تحديد الحساب المالي أو العميل لسند القبض.',
  },
  {
    ...PAYMENT,
    side: SIDES.purchases,
    paysInvoices: true,
    entryTitle: 'سند صرف وسداد',
    missing: 'يجب تحديد الحساب المالي أو المورد لسند الصرف.',
  },
  {
    ...PAYMENT,
    side: SIDES.sales,
    paysInvoices: false,
    entryTitle: 'سند صرف رد نقدية لمردود مبيعات',
    missing: 'يجب تحديد العميل أو الحساب المالي لسند رد نقدية مردود المبيعات.',
  },
  {
    ...RECEIPT,
    side: SIDES.purchases,
    paysInvoices: false,
    entryTitle: 'سند قبض استرداد نقدي لمردود مشتريات',
    missing: 'يجب تحديد المورد أو الحساب المالي لسند استرداد مردود المشتريات.',
  },
]

/** The fields that determine the kind of a voucher. */
export interface KindMarks {
  type: string
  return_type?: string | null
  party_type?: string | null
}

/** Rights to create and cancel vouchers of customers and of suppliers. The accounting rights cover both. */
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

/** All rights that give access to vouchers in general. `assertVoucherRight` then checks the single voucher. */
export const voucherKeys = (act: 'create' | 'cancel'): PermissionKey[] => [
  ...new Set([...KEYS.sales[act], ...KEYS.purchases[act]]),
]

/** Rights to read open invoices: viewing the invoices of a side, or recording its payments. */
export const openInvoiceKeys = ({ name, permission }: TradeSide): PermissionKey[] => [
  `${permission}.view`,
  ...KEYS[name].create,
]

/** Requires the right for this side: a purchasing clerk may not touch customer receipts. */
export const assertVoucherRight = (ctx: Ctx, { side }: VoucherKind, act: 'create' | 'cancel'): void =>
  assertHasAnyKey(ctx, KEYS[side.name][act])

export const partyTypeOf = ({ party }: TradeSide): string => party.toUpperCase()

/** Undefined if the type is unknown. */
export function findKind({ type, return_type, party_type }: KindMarks): VoucherKind | undefined {
  const ofType = KINDS.filter((kind) => kind.type === type)
  const refund = ofType.find(
    ({ paysInvoices, side }) =>
      !paysInvoices && (return_type === side.returns.type || party_type === partyTypeOf(side)),
  )
  return refund ?? ofType.find(({ paysInvoices }) => paysInvoices)
}
