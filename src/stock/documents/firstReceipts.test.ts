import assert from 'node:assert/strict'
import { describe, it } from 'node:test'
import { COMPANY } from '../../../tests/company.ts'
import '../../../tests/documentKinds.ts'
import { db } from '../../db/connections.ts'
import { insertRow } from '../../db/rows.ts'
import type { Row } from '../../db/sql.ts'
import { hasPriorQualifyingStockMovement } from './firstReceipts.ts'

const PRODUCT = 'prd_tea'
insertRow('products', { id: PRODUCT, company_id: COMPANY, name: 'شاي' })

const move = (more: Row) =>
  insertRow('stock_moves', {
    id: 'sm',
    company_id: COMPANY,
    product_id: PRODUCT,
    type: 'IN',
    quantity: 5,
    ...more,
  })

/** Stores a document with one line for the product, and its stock move. */
function source(reference_type: string, table: string, row: Row, lines?: string, owner = 'invoice_id'): void {
  insertRow(table, { id: 'source', company_id: COMPANY, ...row })
  if (lines) insertRow(lines, { id: 'line', [owner]: 'source', product_id: PRODUCT, quantity: 5 })
  move({ reference_type, reference_id: 'source' })
}
const receipt = (row: Row) =>
  source(
    'WAREHOUSE_DOCUMENT',
    'warehouse_documents',
    { document_number: 'x', doc_type: 'RECEIPT', ...row },
    'warehouse_document_items',
    'document_id',
  )
const purchase = (status: string) =>
  source('PURCHASE_INVOICE', 'purchase_invoices', { status }, 'purchase_invoice_lines')
const production = (status: string, produced_quantity: number) =>
  source('PRODUCTION_ORDER', 'production_orders', { product_id: PRODUCT, status, produced_quantity })

function opening(entry: Row): void {
  move({ reference_type: 'OPENING', reference_id: 'je' })
  insertRow('journal_entries', {
    id: 'je',
    company_id: COMPANY,
    entry_number: 'x',
    reference_id: 'sm',
    ...entry,
  })
}

describe('an earlier stock movement is found', () => {
  const cases: [what: string, record: () => void, expected: boolean][] = [
    ['for an incoming move without a document', () => move({}), true],
    ['not for an issue', () => move({ type: 'OUT' }), false],
    ['for a count', () => move({ type: 'ADJUSTMENT' }), true],
    ['for opening stock', () => opening({ status: 'POSTED' }), true],
    ['not for opening stock whose entry was reversed', () => opening({ status: 'CANCELLED' }), false],
    ['for a posted receipt', () => receipt({ status: 'POSTED' }), true],
    ['not for a draft', () => receipt({ status: 'DRAFT' }), false],
    [
      'not for a reversed receipt',
      () => receipt({ status: 'POSTED', reversal_document_id: 'source' }),
      false,
    ],
    ['for a purchase', () => purchase('POSTED'), true],
    ['not for a voided purchase', () => purchase('VOID'), false],
    ['not for a cancelled purchase', () => purchase('CANCELLED'), false],
    ['for finished goods', () => production('COMPLETED', 5), true],
    ['not for a cancelled production order', () => production('CANCELLED', 5), false],
  ]
  for (const [what, record, expected] of cases) {
    it(what, () => {
      for (const table of [
        'stock_moves',
        'journal_entries',
        'warehouse_documents',
        'purchase_invoices',
        'production_orders',
      ])
        db.run(`DELETE FROM ${table}`)
      record()
      assert.equal(hasPriorQualifyingStockMovement(COMPANY, PRODUCT), expected)
      assert.equal(hasPriorQualifyingStockMovement('comp_other', PRODUCT), false)
    })
  }
})
