import type { Migration } from './registry.ts'

export const v213: Migration = {
  version: 213,
  name: '213_goods_before_invoice',
  description: 'Index of the receipts whose invoice had not arrived: each purchase invoice looks for them',
  up: (connection) => {
    connection.run(
      `CREATE INDEX IF NOT EXISTS idx_warehouse_documents_before_invoice ON warehouse_documents (company_id)
       WHERE purpose = 'PURCHASE'`,
    )
  },
}
