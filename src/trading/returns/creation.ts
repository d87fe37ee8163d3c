import { sum } from '../../../core/aggregates.ts'
import { round } from '../../../core/numbers.ts'
import { textOf } from '../../../core/text.ts'
import { auditBy } from '../../audit/recorder.ts'
import { getCompanyLocalizationConfig } from '../../company/localization.ts'
import { newRowId } from '../../db/codes.ts'
import { db } from '../../db/connections.ts'
import { insertRow } from '../../db/rows.ts'
import type { Ctx } from '../../http/context.ts'
import { businessDate } from '../../http/dates.ts'
import { Refusal } from '../../http/refusal.ts'
import { type RequestData, readField } from '../../http/requestFields.ts'
import { ensureFiscalStockColumns } from '../../ledger/fiscal/columns.ts'
import { assertOpenFor } from '../../ledger/fiscal/postingGate.ts'
import { authorOf } from '../../ledger/journal/audit.ts'
import { assertActiveWarehouse } from '../../stock/warehouses/warehouses.ts'
import { sentLines } from '../invoices/contents.ts'
import { getInvoice } from '../invoices/reading.ts'
import { nextNumberInSeries } from '../numbers.ts'
import { postsAtOnce } from '../requests.ts'
import type { TradeSide } from '../sides.ts'
import { namedWarehouse } from '../warehouses.ts'
import { type ComputedLine, readLines } from './lines.ts'
import { executePostReturn } from './posting.ts'
import { getReturn, type ReturnAnswer } from './reading.ts'
import { assertNotTooEarly, requireInvoice } from './returnable.ts'
import { RETURNS } from './rules.ts'
import { resolveReturnSettlementConfig } from './settlement.ts'

/** Creates a return for one invoice, as a draft or posted at once. */
export function createReturn(ctx: Ctx, side: TradeSide, data: RequestData): ReturnAnswer {
  const { companyId } = ctx
  const { module, returns } = side
  const { table, idPrefix, type, entity } = returns
  ensureFiscalStockColumns()
  const { header, lines } = readReturn(ctx, side, data)
  const id = newRowId(idPrefix, table)
  db.transaction(() => {
    const series = { table, column: 'return_number', prefix: RETURNS[side.name].numberPrefix }
    insertRow(table, {
      id,
      return_number: nextNumberInSeries(companyId, series, header.return_date),
      ...header,
    })
    for (const { row } of lines)
      insertRow(returns.lines, { id: newRowId(returns.lineIdPrefix, returns.lines), return_id: id, ...row })
    auditBy(ctx, { action: `CREATE_${type}`, module, entityType: entity, entityId: id })
    if (postsAtOnce(data)) executePostReturn(ctx, side, id)
  })
  return getReturn(companyId, side, id) as ReturnAnswer
}

/** Reads a new return from a request and completes it from its invoice. */
function readReturn(ctx: Ctx, side: TradeSide, data: RequestData) {
  const { companyId } = ctx
  const { word, partyId, partyName } = side
  const { texts, usualReason } = RETURNS[side.name]
  const date = businessDate(data.return_date) ?? ctx.clientLocalDate
  assertOpenFor(ctx, 'TRADE_DRAFT', date)
  const named = textOf(data.original_invoice_id || data.invoice_id)
  if (!named) throw new Refusal(`يجب تحديد فاتورة ال${word} الأصلية المراد الإرجاع منها.`)
  const invoice = requireInvoice(side, getInvoice(companyId, side, named))
  assertNotTooEarly(date, invoice)
  const asked = sentLines(data)
  if (asked.length === 0) throw new Refusal(texts.noLines)
  const warehouse = namedWarehouse(companyId, readField(data, 'warehouseId'))
  // Goods may always return to the warehouse of their invoice, even if it is deactivated.
  if (warehouse?.id !== invoice.warehouse_id) assertActiveWarehouse(warehouse)
  const warehouseId = warehouse?.id ?? invoice.warehouse_id
  const lines = readLines(companyId, side, asked, invoice, { warehouseId, date })
  if (lines.length === 0) throw new Refusal(texts.noQuantity)

  const { decimals } = getCompanyLocalizationConfig(companyId)
  const totals = totalsOf(lines, decimals)
  const notRefunded = invoice[partyId] ? 0 : invoice.remaining_amount
  const header = {
    company_id: companyId,
    original_invoice_id: invoice.id,
    original_invoice_number: invoice.invoice_number,
    [partyId]: invoice[partyId],
    [partyName]: invoice[partyName],
    warehouse_id: warehouseId,
    return_date: date,
    ...totals,
    ...resolveReturnSettlementConfig(companyId, data, totals.total_amount, decimals, notRefunded),
    return_reason: textOf(data.return_reason) || usualReason,
    notes: textOf(data.notes),
    created_by: authorOf(ctx),
  }
  return { header, lines }
}

function totalsOf(lines: readonly ComputedLine[], decimals: number) {
  const subtotal = sum(lines, 'gross', decimals)
  const discount_amount = sum(lines, ({ row }) => row.discount_amount, decimals)
  const tax_amount = sum(lines, ({ row }) => row.tax_amount, decimals)
  const total_amount = round(subtotal - discount_amount + tax_amount, decimals)
  return { subtotal, discount_amount, tax_amount, total_amount }
}
