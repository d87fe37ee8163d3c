import { AMOUNT, codeIndexes, ensureTable, NOW, type Table } from '../schema.ts'
import { withFailureLog } from './withFailureLog.ts'

interface Side {
  side: 'sales' | 'purchase'
  party: 'customer' | 'supplier'
  /** The name of the column for the unit price in the lines. */
  price: 'unit_price' | 'unit_cost'
  /** Columns that only the lines of this side have, appended to the others. */
  more: string
}

const SIDES: readonly Side[] = [
  { side: 'sales', party: 'customer', price: 'unit_price', more: ', unit_cost REAL DEFAULT 0.0' },
  { side: 'purchase', party: 'supplier', price: 'unit_cost', more: '' },
]

function returnTables({ side, party, price, more }: Side): Table[] {
  const returns = `${side}_returns`
  const lines = `${side}_return_lines`
  return [
    {
      name: returns,
      columns: `id TEXT PRIMARY KEY,
        company_id TEXT NOT NULL,
        return_number TEXT NOT NULL,
        original_invoice_id TEXT NOT NULL,
        original_invoice_number TEXT NOT NULL,
        ${party}_id TEXT,
        ${party}_name TEXT,
        warehouse_id TEXT,
        return_date TEXT NOT NULL,
        status TEXT NOT NULL DEFAULT 'DRAFT',
        subtotal ${AMOUNT},
        tax_amount ${AMOUNT},
        discount_amount ${AMOUNT},
        total_amount ${AMOUNT},
        refund_method TEXT DEFAULT 'ON_ACCOUNT',
        refund_account_id TEXT,
        refund_amount REAL DEFAULT 0.0,
        return_reason TEXT,
        notes TEXT,
        journal_entry_id TEXT,
        posted_at TEXT,
        created_by TEXT,
        cancelled_at TEXT,
        cancellation_reason TEXT,
        created_at ${NOW},
        updated_at ${NOW}`,
      indexes: [
        `idx_${returns}_company (company_id)`,
        `idx_${returns}_original_inv (original_invoice_id)`,
        `idx_${returns}_${party} (${party}_id)`,
        `idx_${returns}_status (status)`,
        `idx_${returns}_company_date (company_id, return_date)`,
        ...codeIndexes(returns, 'return_number'),
      ],
    },
    {
      name: lines,
      columns: `id TEXT PRIMARY KEY,
        return_id TEXT NOT NULL REFERENCES ${returns}(id) ON DELETE CASCADE,
        original_line_id TEXT,
        product_id TEXT,
        description TEXT,
        original_quantity ${AMOUNT},
        quantity ${AMOUNT},
        unit TEXT,
        conversion_factor REAL DEFAULT 1.0,
        base_quantity REAL DEFAULT 0.0,
        ${price} ${AMOUNT},
        discount_rate REAL DEFAULT 0.0,
        discount_amount REAL DEFAULT 0.0,
        tax_rate REAL DEFAULT 0.0,
        tax_amount REAL DEFAULT 0.0,
        total_amount ${AMOUNT},
        warehouse_id TEXT${more}`,
      indexes: [`idx_${lines}_ret (return_id)`, `idx_${lines}_prod (product_id)`],
    },
  ]
}

export const v55 = withFailureLog({
  version: 55,
  name: '055_sales_and_purchase_returns_workflow',
  description: 'Returns of sales and purchases',
  up(connection) {
    for (const table of SIDES.flatMap(returnTables)) ensureTable(connection, table)
  },
})
