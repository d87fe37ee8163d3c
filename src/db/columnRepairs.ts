import type { Connection } from './connection.ts'
import { type Columns, ensureColumns } from './schema.ts'

const LINE_UNITS: Columns = {
  unit: 'TEXT',
  conversion_factor: 'REAL DEFAULT 1.0',
  base_quantity: 'REAL',
}

const INVOICE_LINE: Columns = {
  discount_rate: 'REAL DEFAULT 0.0',
  discount_amount: 'REAL DEFAULT 0.0',
  warehouse_id: 'TEXT',
  ...LINE_UNITS,
}

/** How a refund was paid, to the customer or by the supplier. */
const REFUND: Columns = {
  payment_voucher_id: 'TEXT',
  payment_method: "TEXT DEFAULT 'CASH'",
  payment_reference: 'TEXT',
}

const TO_ACCOUNT = 'TEXT REFERENCES accounts(id) ON DELETE SET NULL'
const TO_WAREHOUSE = 'TEXT REFERENCES warehouses(id) ON DELETE SET NULL'

/** Columns that were added after their table was first released. */
const COLUMN_REPAIRS: Readonly<Record<string, Columns>> = {
  audit_logs: { actor_timezone: 'TEXT' },
  form_answers: { made: 'TEXT', running_ms: 'INTEGER NOT NULL DEFAULT 0' },
  notifications: {
    module: 'TEXT',
    record_id: 'TEXT',
    priority: "TEXT DEFAULT 'NORMAL'",
    dedup_key: 'TEXT',
  },
  users: {
    failed_login_attempts: 'INTEGER NOT NULL DEFAULT 0',
    locked_until: 'TEXT',
    username: 'TEXT',
    password_changed_at: 'TEXT',
    must_change_password: 'INTEGER NOT NULL DEFAULT 0',
    is_shut_out: 'INTEGER NOT NULL DEFAULT 0',
    is_primary_super_admin: 'INTEGER DEFAULT 0',
    company_access_scope: "TEXT DEFAULT 'ALL'",
  },
  products: {
    barcode: 'TEXT',
    pack_unit: 'TEXT',
    pieces_per_pack: 'REAL DEFAULT 1.0',
    pack_sale_price: 'REAL',
    pack_cost_price: 'REAL',
  },
  sales_invoice_lines: INVOICE_LINE,
  purchase_invoice_lines: INVOICE_LINE,
  sales_invoices: { warehouse_id: TO_WAREHOUSE },
  purchase_invoices: {
    freight_amount: 'REAL DEFAULT 0.0',
    customs_amount: 'REAL DEFAULT 0.0',
    warehouse_id: TO_WAREHOUSE,
  },
  warehouse_document_items: LINE_UNITS,
  customers: { account_id: TO_ACCOUNT },
  suppliers: { account_id: TO_ACCOUNT },
  stock_moves: {
    destination_warehouse_id: 'TEXT',
    move_date: 'TEXT',
    fiscal_year_id: 'TEXT REFERENCES fiscal_years(id) ON DELETE SET NULL',
    created_by: 'TEXT REFERENCES users(id) ON DELETE SET NULL',
    stock_change: 'REAL',
    found: 'REAL',
    undone_later: 'REAL',
    in_place_of: 'TEXT',
    out_since: 'TEXT',
    undoes: 'TEXT',
    replaces: 'TEXT',
    // 0, 1 or `PRICED_BY_EARLIER_VERSION`.
    is_cost_said: 'INTEGER',
  },
  accounts: {
    parent_id: 'TEXT REFERENCES accounts(id)',
    is_parent: 'INTEGER NOT NULL DEFAULT 0',
    is_posting: 'INTEGER NOT NULL DEFAULT 1',
  },
  fiscal_years: { is_active: 'INTEGER NOT NULL DEFAULT 0' },
  erp_payments: {
    target_account_id: TO_ACCOUNT,
    applied_allocations: 'TEXT',
    return_id: 'TEXT',
    return_number: 'TEXT',
    return_type: 'TEXT',
    party_type: 'TEXT',
  },
  sales_returns: REFUND,
  purchase_returns: REFUND,
  journal_entries: {
    reversal_entry_id: 'TEXT REFERENCES journal_entries(id)',
    cancelled_at: 'TEXT',
    cancellation_reason: 'TEXT',
    authorized_by: 'TEXT',
    fiscal_year_id: 'TEXT REFERENCES fiscal_years(id)',
    period_id: 'TEXT REFERENCES accounting_periods(id)',
    notes: 'TEXT',
  },
  employees: {
    first_name: 'TEXT',
    last_name: 'TEXT',
    job_title: 'TEXT',
    account_id: TO_ACCOUNT,
    name_en: 'TEXT',
    address: 'TEXT',
    department_id: 'TEXT REFERENCES departments(id) ON DELETE SET NULL',
    position_id: 'TEXT REFERENCES positions(id) ON DELETE SET NULL',
    manager_id: 'TEXT REFERENCES employees(id) ON DELETE SET NULL',
    work_location: 'TEXT',
    employment_type: "TEXT DEFAULT 'FULL_TIME'",
    contract_start_date: 'TEXT',
    contract_end_date: 'TEXT',
    contract_type: 'TEXT',
    termination_date: 'TEXT',
    termination_reason: 'TEXT',
    notes: 'TEXT',
    documents: 'TEXT',
    is_active: 'INTEGER NOT NULL DEFAULT 1',
    shift_id: 'TEXT REFERENCES work_shifts(id) ON DELETE SET NULL',
  },
  departments: { manager_name: 'TEXT' },
  production_orders: {
    labor_cost: 'REAL DEFAULT 0.0',
    overhead_cost: 'REAL DEFAULT 0.0',
    unit_cost: 'REAL DEFAULT 0.0',
    total_cost: 'REAL DEFAULT 0.0',
    production_unit: "TEXT DEFAULT 'PCS'",
    pack_quantity: 'REAL',
    actual_packaging_cost: 'REAL DEFAULT 0.0',
    actual_other_direct_cost: 'REAL DEFAULT 0.0',
  },
  boms: {
    raw_material_cost: 'REAL DEFAULT 0.0',
    packaging_cost: 'REAL DEFAULT 0.0',
    scrap_cost: 'REAL DEFAULT 0.0',
    total_cost: 'REAL DEFAULT 0.0',
    unit_cost: 'REAL DEFAULT 0.0',
  },
}

/**
 * Adds the missing columns, or only those named. A column that cannot be added is skipped and tried
 * again at the next start.
 */
export function repairColumns(
  connection: Connection,
  only?: Readonly<Record<string, readonly string[]>>,
): void {
  for (const [table, columns] of Object.entries(COLUMN_REPAIRS)) {
    const wanted = Object.entries(columns).filter(([column]) => !only || only[table]?.includes(column))
    ensureColumns(connection, table, Object.fromEntries(wanted), 'ignore')
  }
}
