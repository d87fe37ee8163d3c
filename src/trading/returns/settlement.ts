import { tolerances } from '../../../core/invoice.ts'
import { positiveOrZero, round } from '../../../core/numbers.ts'
import { textOf } from '../../../core/text.ts'
import { InternalApproval } from '../../access/approval.ts'
import { getCompanyLocalizationConfig } from '../../company/localization.ts'
import { updateRow } from '../../db/rows.ts'
import type { Ctx } from '../../http/context.ts'
import type { RequestData } from '../../http/requestFields.ts'
import type { Account } from '../../ledger/chart/accounts.ts'
import { validatePaymentAccount } from '../../ledger/chart/paymentAccounts.ts'
import { SIDES, type TradeSide } from '../sides.ts'
import { partyTypeOf } from '../vouchers/kinds.ts'
import { createPayment } from '../vouchers/vouchers.ts'
import type { ReturnAnswer } from './reading.ts'
import { RETURNS } from './rules.ts'

/**
 * How a return is settled: credited to the party's account, or refunded in cash when posted. If no account is given,
 * the payment method decides. `notRefunded` is the open amount of an invoice without a party, which is not refunded.
 */
export function resolveReturnSettlementConfig(
  companyId: string,
  data: RequestData,
  total: number,
  decimals: number,
  notRefunded = 0,
) {
  const refundable = Math.max(0, total - notRefunded)
  const inCash = textOf(data.refund_method).toUpperCase() === 'CASH' && (refundable > 0 || total === 0)
  const accountId = inCash && (data.refund_account_id || data.account_id)
  const amount = Math.min(positiveOrZero(data.refund_amount) || refundable, total)
  return {
    refund_method: inCash ? 'CASH' : 'ON_ACCOUNT',
    refund_account_id: accountId ? validatePaymentAccount(companyId, accountId).id : null,
    refund_amount: inCash ? round(amount, decimals) : 0,
    payment_method: textOf(data.payment_method).toUpperCase() || 'CASH',
    payment_reference: textOf(data.payment_reference) || textOf(data.reference),
  }
}

/** The amount that a return credits to the party's account. */
export const amountCredited = ({ refund_method, refund_amount, total_amount }: ReturnAnswer): number =>
  refund_method === 'CASH' ? total_amount - (refund_amount || total_amount) : total_amount

/** Creates the voucher that refunds a customer, or collects the refund of a supplier, and links it to the return. */
export function issueReturnCashVoucher(
  ctx: Ctx,
  side: TradeSide,
  returned: ReturnAnswer,
  partyAccount: Account,
): void {
  const { partyId, partyName, returns, unknownParty } = side
  if (returned.refund_method !== 'CASH' || returned.payment_voucher_id) return
  const { decimals } = getCompanyLocalizationConfig(ctx.companyId)
  const amount = round(returned.refund_amount || returned.total_amount, decimals)
  if (amount <= tolerances(decimals).balance) return

  // A refund goes in the opposite direction of the invoice's payment, so its voucher has the type of the other side.
  const otherSide = side.name === 'sales' ? SIDES.purchases : SIDES.sales
  const { id, return_number: number } = returned
  const voucher = createPayment(
    ctx,
    {
      type: otherSide.voucher,
      party_type: partyTypeOf(side),
      return_type: returns.type,
      return_id: id,
      return_number: number,
      amount,
      payment_method: returned.payment_method || 'CASH',
      account_id: returned.refund_account_id,
      party_id: returned[partyId],
      party_name: returned[partyName] || partyAccount.name_ar || unknownParty,
      target_account_id: partyAccount.id,
      date: returned.return_date,
      reference: returned.payment_reference || number,
      notes: RETURNS[side.name].texts.refunded(number),
    },
    new InternalApproval(),
  )
  updateRow(returns.table, id, {
    payment_voucher_id: voucher.id,
    refund_amount: amount,
    refund_account_id: voucher.account_id,
  })
}
