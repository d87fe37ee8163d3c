import type { Connection } from '../connection.ts'
import type { Migration } from './registry.ts'

/** Columns that identify a record within its company or, for lots and serial numbers, within its product. */
const CODES: Readonly<Record<string, string>> = {
  products: 'sku barcode',
  customers: 'code',
  suppliers: 'code',
  employees: 'code national_id',
  accounts: 'code',
  warehouses: 'code',
  branches: 'code',
  projects: 'code',
  cost_centers: 'code',
  boms: 'code',
  departments: 'code',
  positions: 'code',
  work_shifts: 'code',
  leave_types: 'code',
  salary_components: 'code',
  product_lots: 'lot_number',
  product_serials: 'serial_number',
}

/** Columns whose values need not be unique. */
const NUMBERS: Readonly<Record<string, string>> = {
  companies: 'phone tax_number',
  customers: 'phone tax_number',
  suppliers: 'phone tax_number',
  employees: 'phone',
  users: 'phone',
  branches: 'phone',
}

const OF_PRODUCTS = ['product_lots', 'product_serials']

const latin = (column: string): string =>
  [...'٠١٢٣٤٥٦٧٨٩۰۱۲۳۴۵۶۷۸۹'].reduce((sql, digit, i) => `REPLACE(${sql}, '${digit}', '${i % 10}')`, column)

function rewrite(connection: Connection, table: string, column: string, unless = 'FALSE'): void {
  connection.exec(
    `UPDATE OR IGNORE ${table} AS own SET ${column} = ${latin(column)}
     WHERE ${column} GLOB '*[٠-٩۰-۹]*' AND NOT (${unless})`,
  )
}

export const v110: Migration = {
  version: 110,
  name: '110_latin_digits_of_codes',
  description: 'Latin digits in codes and numbers, unless another record would then have the same code',
  up(connection) {
    for (const [table, columns] of Object.entries(CODES))
      for (const column of columns.split(' ')) {
        const sameProduct = OF_PRODUCTS.includes(table) ? 'AND other.product_id = own.product_id' : ''
        const isTaken = `EXISTS (SELECT 1 FROM ${table} other WHERE other.company_id = own.company_id
          AND other.${column} = ${latin(`own.${column}`)} ${sameProduct})`
        rewrite(connection, table, column, isTaken)
      }
    for (const [table, columns] of Object.entries(NUMBERS))
      for (const column of columns.split(' ')) rewrite(connection, table, column)
  },
}
