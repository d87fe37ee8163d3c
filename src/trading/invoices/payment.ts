import { tolerances } from '../../../core/invoice.ts'
import { numberOrZero, round } from '../../../core/numbers.ts'
import { textOf } from '../../../core/text.ts'
import { InternalApproval } from '../../access/approval.ts'
import { getCompanyLocalizationConfig } from '../../company/localization.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import type { RequestData } from '../../http/requestFields.ts'
import { validatePaymentAccount } from '../../ledger/chart/paymentAccounts.ts'
import { cancellationDay } from '../../ledger/fiscal/cancellationDay.ts'
import type { TradeSide } from '../sides.ts'
import { paymentsOf } from '../vouchers/allocations.ts'
import { createPayment, type Voucher, voidPayment, voucherToUndo } from '../vouchers/vouchers.ts'
import type { Invoice } from './invoices.ts'

/** A payment made together with posting an invoice. */
export interface PaymentAtOnce {
  amount: number
  method: unknown
  accountId: unknown
  date: unknown
  reference: unknown
  notes: unknown
}

/** The voucher of a payment made together with posting an invoice. Empty if nothing was paid. */
export interface PaymentVoucherFields {
  payment_voucher?: Voucher
  payment_voucher_id?: string
  payment_voucher_number?: string
}

/**
 * Voids payments of an invoice that is being voided. If the invoice has no party, these are all its payments, because
 * no account could keep the money as a credit. Otherwise it is the one made together with the invoice, and only if the
 * user wants that (`isWanted`). `date` is the day that the user has chosen for it.
 */
export function voidPayments(
  ctx: Ctx,
  side: TradeSide,
  invoice: Invoice,
  { reason, isWanted, date }: { reason: string; isWanted: boolean; date: unknown },
): void {
  const hasNoParty = !invoice[side.partyId]
  for (const payment of paymentsOf(invoice.id))
    if (payment.status === 'POSTED' && (hasNoParty || (isWanted && payment.paid_at_once))) {
      const day = cancellationDay(ctx, { ...voucherToUndo(payment), chosenDay: date })
      voidPayment(ctx, payment.id, reason, new InternalApproval(), day)
    }
}

/** A payment received or made for an invoice that is still a draft. */
export interface DraftPayment {
  amount: number
  payment_method: string
  account_id: string
  reference: string
}

/** Reads the payment for a draft from a request, as JSON to store. */
export function readDraftPayment(companyId: string, sent: unknown, total: number): string | null {
  const { amount: typed, payment_method, account_id, reference } = Object(sent) as RequestData
  const amount = numberOrZero(typed)
  if (amount <= 0) return null
  assertWithin(companyId, amount, total)
  const account = validatePaymentAccount(companyId, account_id)
  const method = textOf(payment_method) || 'CASH'
  const kept: DraftPayment = {
    amount,
    payment_method: method,
    account_id: account.id,
    reference: textOf(reference),
  }
  return JSON.stringify(kept)
}

export const storedDraftPayment = ({ draft_payment }: Pick<Invoice, 'draft_payment'>): DraftPayment | null =>
  draft_payment ? JSON.parse(draft_payment) : null

function assertWithin(companyId: string, amount: number, total: number): void {
  const { decimals } = getCompanyLocalizationConfig(companyId)
  if (round(amount - total, 6) > tolerances(decimals).zero)
    throw new Refusal(`مبلغ السداد المدخل (${amount}) أكبر من إجمالي الفاتورة (${total}).`)
}

export function payAtOnce(
  ctx: Ctx,
  side: TradeSide,
  invoice: Invoice,
  payment: PaymentAtOnce,
): PaymentVoucherFields {
  const { amount } = payment
  if (amount <= 0) return {}
  assertWithin(ctx.companyId, amount, invoice.total_amount)
  const voucher = createPayment(
    ctx,
    {
      type: side.voucher,
      amount,
      payment_method: payment.method || 'CASH',
      account_id: payment.accountId,
      invoice_id: invoice.id,
      party_id: invoice[side.partyId],
      party_name: invoice[side.partyName],
      date: payment.date,
      reference: payment.reference,
      notes: payment.notes,
    },
    // The approval of the invoice covers its payment.
    new InternalApproval(),
    { isAtOnce: true },
  )
  return {
    payment_voucher: voucher,
    payment_voucher_id: voucher.id,
    payment_voucher_number: voucher.voucher_number,
  }
}
