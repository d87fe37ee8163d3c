import assert from 'node:assert/strict'
import { describe, it } from 'node:test'
import { addYear } from '../../../tests/fiscal.ts'
import { COMPANY, ctxOf } from '../../../tests/harness.ts'
import { insertRow } from '../../db/rows.ts'
import { insertAccount } from '../../ledger/chart/accounts.ts'
import { insertEntry } from '../../ledger/journal/writer.ts'
import { writeStockMove } from '../../stock/writer.ts'
import '../documentKinds.ts'
import { getManufacturingReconciliationReport } from './reconciliation.ts'
import { determineReturnOrReversalValuation } from './returnValuation.ts'

const company_id = COMPANY
const DAY = '2026-03-01'
addYear(2026, { is_active: 1 })
insertRow('warehouses', { id: 'wh', company_id, code: 'wh', name: 'المخزن' })
insertRow('products', { id: 'flour', company_id, name: 'دقيق', item_type: 'RAW_MATERIAL', cost_price: 10 })
insertRow('products', { id: 'free', company_id, name: 'ماء', item_type: 'RAW_MATERIAL' })
insertRow('production_orders', { id: 'order', company_id, status: 'IN_PROGRESS', wip_cost: 90 })
insertRow('production_orders', { id: 'closed', company_id, status: 'COMPLETED', wip_cost: 7 })

const move = (type: 'IN' | 'OUT', quantity: number, unitCost: number, referenceType = 'MANUAL') =>
  writeStockMove(ctxOf(), {
    productId: 'flour',
    warehouseId: 'wh',
    date: DAY,
    referenceId: 'order',
    type,
    quantity,
    unitCost,
    referenceType,
  })

describe('the cost of returned goods', () => {
  const costOf = (params: Record<string, unknown>) => {
    const { unitCost, valuationMethod, isReliable } = determineReturnOrReversalValuation(COMPANY, params)
    return [unitCost, valuationMethod, isReliable]
  }
  const received = move('IN', 100, 10)

  it('is the cost of their issue to the order, without quantities already returned', () => {
    const issue = { referenceType: 'PRODUCTION_ORDER', referenceId: 'order', productId: 'flour' }
    assert.deepEqual(costOf(issue), [10, 'CURRENT_MOVING_WAC_FALLBACK', true])
    const line = {
      id: 'pmi',
      production_order_id: 'order',
      product_id: 'flour',
      planned_quantity: 20,
      unit_cost: 10,
    }
    insertRow('production_material_issues', line)
    assert.deepEqual(costOf(issue), [10, 'PRODUCTION_MATERIAL_ISSUE', true])
    move('OUT', 5, 12, 'PRODUCTION_ORDER')
    assert.deepEqual(costOf(issue), [12, 'PRODUCTION_MATERIAL_ISSUE', true])
    move('OUT', 5, 20, 'PRODUCTION_ORDER')
    move('IN', 5, 12, 'PRODUCTION_REVERSAL')
    assert.deepEqual(costOf(issue), [20, 'PRODUCTION_MATERIAL_ISSUE', true])
  })

  it('is the cost of one base unit if they were bought in packs', () => {
    insertRow('purchase_invoices', {
      id: 'pinv',
      company_id,
      invoice_number: 'p',
      status: 'POSTED',
      invoice_date: DAY,
    })
    const line = { quantity: 1, unit_cost: 120, conversion_factor: 12 }
    insertRow('purchase_invoice_lines', { id: 'pil', invoice_id: 'pinv', product_id: 'flour', ...line })
    const purchase = { reference_type: 'PURCHASE_INVOICE', reference_id: 'pinv', product_id: 'flour' }
    assert.deepEqual(costOf(purchase), [10, 'PURCHASE_INVOICE_LINE', true])
  })

  it('is the cost of the given stock move, or else the current cost', () => {
    assert.deepEqual(costOf({ stockMoveId: received.id }), [10, 'ORIGINAL_TRANSACTION_MOVE', true])
    assert.deepEqual(costOf({ stockMoveId: 'x', productId: 'free' }), [
      0,
      'CURRENT_MOVING_WAC_FALLBACK',
      false,
    ])
  })
})

it('the reconciliation report compares stock, open orders and ledger', () => {
  const ASSET = { type: 'ASSET', category: 'CURRENT_ASSET' } as const
  const group = insertAccount(COMPANY, {
    code: '123',
    name_ar: 'المخزون',
    ...ASSET,
    is_posting: 0,
    is_parent: 1,
  })
  const parent_id = group.id
  const goods = insertAccount(COMPANY, { code: '123000', name_ar: 'المخزن', ...ASSET, parent_id })
  // Older charts of accounts keep work in progress under inventory.
  const wip = insertAccount(COMPANY, { code: '1250', name_ar: 'تحت التشغيل', ...ASSET, parent_id })
  const capital = insertAccount(COMPANY, {
    code: '211',
    name_ar: 'رأس المال',
    type: 'EQUITY',
    category: null,
  })
  const worth = getManufacturingReconciliationReport(COMPANY).rawMaterials
  assert.deepEqual(worth, { totalQuantity: 95, totalValuation: 960 })
  insertEntry(
    {
      company_id,
      entry_number: 'JE-1',
      date: DAY,
      description: 'افتتاح',
      reference_type: 'MANUAL',
      created_by: null,
    },
    [
      { account_id: goods.id, debit: 960.04 },
      { account_id: wip.id, debit: 97 },
      { account_id: capital.id, credit: 1057.04 },
    ],
  )
  const report = getManufacturingReconciliationReport(COMPANY)
  assert.deepEqual(
    [report.inventoryControlAccount.discrepancy, report.inventoryControlAccount.isReconciled],
    [-0.04, true],
  )
  const { openOrdersCount, totalWipOrdersValue, glWipBalance, isReconciled } = report.workInProgress
  assert.deepEqual([openOrdersCount, totalWipOrdersValue, glWipBalance, isReconciled], [1, 90, 97, false])
  assert.deepEqual([report.generalLedger.isBalanced, report.isFullyReconciled], [true, false])
})
