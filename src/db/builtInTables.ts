import { AFFECTS_BALANCES } from './accountDays.ts'
import { COMPANY, type Indexes, NOW, type Table } from './schema.ts'
import { MAY_CHANGE_COST, MOVE_DATE } from './stockDays.ts'

const USER = 'TEXT NOT NULL REFERENCES users(id) ON DELETE CASCADE'
const PRODUCT = 'product_id TEXT NOT NULL REFERENCES products(id) ON DELETE CASCADE'
const WAREHOUSE = 'warehouse_id TEXT NOT NULL REFERENCES warehouses(id) ON DELETE CASCADE'

/** The quantity of a product on hand in a warehouse. */
export const WAREHOUSE_STOCK: Table = {
  name: 'warehouse_stock',
  columns: `id TEXT PRIMARY KEY,
    ${COMPANY},
    ${WAREHOUSE},
    ${PRODUCT},
    quantity REAL NOT NULL DEFAULT 0.0,
    updated_at ${NOW},
    UNIQUE (company_id, warehouse_id, product_id)`,
  indexes: ['idx_wh_stock_wh (warehouse_id)', 'idx_wh_stock_prod (product_id)'],
}

/**
 * Remote commands that a workstation has executed. The company's file and the workstation's own cache both have
 * this table, which is created on first use if it is missing.
 */
export const PROCESSED_COMMANDS: Table = {
  name: 'local_processed_commands',
  columns: `id TEXT PRIMARY KEY, command_type TEXT NOT NULL, company_id TEXT NOT NULL, target_user_id TEXT NOT NULL,
    status TEXT NOT NULL, executed_at ${NOW}, error_message TEXT`,
}

/** Tables that were added after the base schema. Every start creates those that are missing. */
export const BUILT_IN_TABLES: readonly Table[] = [
  WAREHOUSE_STOCK,
  {
    // Rights that a user holds in addition to those of the roles.
    name: 'user_permissions',
    columns: `id TEXT PRIMARY KEY,
      company_id TEXT REFERENCES companies(id) ON DELETE CASCADE,
      user_id ${USER},
      permission_id TEXT NOT NULL REFERENCES permissions(id) ON DELETE CASCADE,
      assigned_at ${NOW},
      UNIQUE (user_id, permission_id)`,
    indexes: ['idx_user_perms_user (user_id)', 'idx_user_perms_company (company_id)'],
  },
  {
    // The sidebar items that a user has hidden, as a JSON array.
    name: 'user_menu_preferences',
    columns: `id TEXT PRIMARY KEY,
      user_id ${USER},
      ${COMPANY},
      hidden_items TEXT NOT NULL DEFAULT '[]',
      updated_at ${NOW},
      UNIQUE (user_id, company_id)`,
    indexes: ['idx_user_menu_pref (user_id, company_id)'],
  },
  {
    name: 'product_warehouses',
    columns: `id TEXT PRIMARY KEY,
      ${COMPANY},
      ${PRODUCT},
      ${WAREHOUSE},
      assigned_at ${NOW},
      UNIQUE (product_id, warehouse_id)`,
    indexes: [
      'idx_prod_wh_prod (product_id)',
      'idx_prod_wh_wh (warehouse_id)',
      'idx_prod_wh_company (company_id)',
    ],
  },
  {
    name: 'departments',
    columns: `id TEXT PRIMARY KEY,
      ${COMPANY},
      code TEXT NOT NULL,
      name TEXT NOT NULL,
      name_en TEXT,
      description TEXT,
      manager_id TEXT REFERENCES employees(id) ON DELETE SET NULL,
      manager_name TEXT,
      is_active INTEGER NOT NULL DEFAULT 1,
      created_at ${NOW},
      updated_at ${NOW},
      UNIQUE (company_id, code)`,
    indexes: ['idx_departments_company (company_id)', 'idx_departments_code (company_id, code)'],
    uniqueIndexes: ['idx_departments_unique_code (company_id, code)'],
  },
  {
    name: 'positions',
    columns: `id TEXT PRIMARY KEY,
      ${COMPANY},
      department_id TEXT REFERENCES departments(id) ON DELETE SET NULL,
      code TEXT NOT NULL,
      title TEXT NOT NULL,
      title_en TEXT,
      description TEXT,
      basic_salary_min REAL DEFAULT 0.0,
      basic_salary_max REAL DEFAULT 0.0,
      is_active INTEGER NOT NULL DEFAULT 1,
      created_at ${NOW},
      updated_at ${NOW},
      UNIQUE (company_id, code)`,
    indexes: [
      'idx_positions_company (company_id)',
      'idx_positions_dept (department_id)',
      'idx_positions_code (company_id, code)',
    ],
    uniqueIndexes: ['idx_positions_unique_code (company_id, code)'],
  },
]

export const BACK_OFFICE_TABLES: readonly Table[] = [
  {
    // The rights of delegated administrators.
    name: 'admin_permissions',
    columns: `admin_id ${USER},
      permission_key TEXT NOT NULL,
      granted_by TEXT,
      created_at TEXT DEFAULT (datetime('now')),
      PRIMARY KEY (admin_id, permission_key)`,
    indexes: ['idx_admin_permissions_admin (admin_id)'],
  },
  {
    // The companies assigned to a delegated administrator whose scope is "SELECTED".
    name: 'admin_company_assignments',
    columns: `admin_id ${USER},
      ${COMPANY},
      assigned_by TEXT,
      created_at TEXT DEFAULT (datetime('now')),
      PRIMARY KEY (admin_id, company_id)`,
    indexes: [
      'idx_admin_company_assignments_admin (admin_id)',
      'idx_admin_company_assignments_company (company_id)',
    ],
  },
  {
    // The workstations that fetch remote commands for their company.
    name: 'company_workstations',
    columns: `${COMPANY},
      device_fingerprint TEXT NOT NULL,
      device_name TEXT,
      last_ip TEXT,
      is_active INTEGER NOT NULL DEFAULT 1,
      last_contact_at ${NOW},
      created_at ${NOW},
      PRIMARY KEY (company_id, device_fingerprint)`,
    indexes: ['idx_company_workstations_device (device_fingerprint)'],
  },
  {
    name: 'superadmin_audit_logs',
    columns: `id TEXT PRIMARY KEY,
      company_id TEXT REFERENCES companies(id) ON DELETE SET NULL,
      user_id TEXT REFERENCES users(id) ON DELETE SET NULL,
      user_name TEXT,
      action TEXT NOT NULL,
      module TEXT NOT NULL DEFAULT 'SUPER_ADMIN',
      entity_type TEXT NOT NULL,
      entity_id TEXT,
      old_values TEXT,
      new_values TEXT,
      ip_address TEXT,
      user_agent TEXT,
      created_at ${NOW},
      actor_timezone TEXT,
      status TEXT NOT NULL DEFAULT 'SUCCESS',
      details TEXT`,
    indexes: [
      'idx_sa_audit_created (created_at)',
      'idx_sa_audit_action (action)',
      'idx_sa_audit_module (module)',
      'idx_sa_audit_user (user_id)',
      'idx_sa_audit_company (company_id)',
    ],
  },
]

/**
 * Indexes of base tables on columns that only `repairColumns` adds, and unique indexes that fail on old
 * files with duplicates.
 */
export const LATER_INDEXES: readonly Indexes[] = [
  { name: 'products', indexes: ['idx_products_barcode (barcode)'] },
  {
    name: 'stock_moves',
    indexes: [
      'idx_stock_moves_product_year (product_id, company_id, fiscal_year_id, move_date)',
      'idx_stock_moves_fy_date (company_id, fiscal_year_id, move_date)',
      `idx_stock_moves_day (company_id, ${MOVE_DATE('stock_moves').replaceAll('stock_moves.', '')})`,
      "idx_stock_moves_undated (id) WHERE COALESCE(move_date, '') = ''",
      // Every start looks for moves that an earlier version has written, which lack `stock_change`.
      'idx_stock_moves_untold (product_id) WHERE stock_change IS NULL',
      `idx_stock_moves_unpriced (company_id, fiscal_year_id, product_id)
        WHERE reference_type = 'PRODUCTION_ORDER' AND type = 'OUT' AND is_cost_said IS NULL`,
      "idx_stock_moves_counts (product_id, move_date) WHERE type = 'ADJUSTMENT'",
      'idx_stock_moves_undoing (company_id, fiscal_year_id, move_date) WHERE COALESCE(undoes, replaces) IS NOT NULL',
      "idx_stock_moves_manual (company_id, fiscal_year_id) WHERE reference_type = 'MANUAL'",
      // Finds the receipts of a product without reading all its sales.
      `idx_stock_moves_coming (product_id, fiscal_year_id, move_date) WHERE ${MAY_CHANGE_COST('stock_moves').replaceAll('stock_moves.', '')}`,
    ],
  },
  // The notification bell keeps looking for the few open invoices, and the dashboard sums up
  // those of a whole year.
  ...Object.entries({ sales_invoices: 'customer_id', purchase_invoices: 'supplier_id' }).map(
    ([name, party]) => ({
      name,
      indexes: [
        // For what one party owes, without reading its paid invoices.
        `idx_${name}_owed (${party}, status, remaining_amount)`,
        // For vouchers, which pay the oldest open invoice first. A busy customer may have thousands of them.
        `idx_${name}_open (${party}, invoice_date, created_at, invoice_number) WHERE remaining_amount > 0`,
        `idx_${name}_due (company_id, status, due_date)`,
        `idx_${name}_sums (company_id, invoice_date, status, total_amount, remaining_amount)`,
      ],
    }),
  ),
  // SQLite uses this index to check for referring rows when an account is deleted. Without
  // it, it scans the table.
  { name: 'accounts', indexes: ['idx_accounts_parent (parent_id)'] },
  // A new customer or supplier takes over an unused account with the same name.
  { name: 'accounts', indexes: ['idx_accounts_name (name_ar)'] },
  {
    name: 'journal_entries',
    indexes: [
      'idx_journal_entries_reversal (reversal_entry_id)',
      // Lists filter by these columns without reading the table.
      'idx_journal_entries_listed (company_id, date, reference_type, fiscal_year_id)',
      "idx_journal_entries_drafts (company_id, fiscal_year_id) WHERE status = 'DRAFT'",
      `idx_journal_entries_uneven (company_id, status, total_debit, total_credit)
        WHERE ABS(total_debit - total_credit) > 0.004`,
      // Every start sums up all entries that count: see `rebuildAfterOlderVersion`.
      `idx_journal_entries_counted (total_debit, status, reversal_entry_id)
        WHERE ${AFFECTS_BALANCES('journal_entries')}`,
    ],
  },
  { name: 'employees', uniqueIndexes: ['idx_employees_unique_code (company_id, code)'] },
  { name: 'role_permissions', uniqueIndexes: ['idx_role_permissions_pair (role_id, permission_id)'] },
]

/** Indexes on tables and columns that migrations create. Long lists are sorted by `created_at`. */
export const INDEXES_AFTER_MIGRATIONS: readonly Indexes[] = [
  ...['sales_returns', 'purchase_returns', 'production_orders', 'leave_requests'].map((name) => ({
    name,
    indexes: [`idx_${name}_created (company_id, created_at)`],
  })),
  { name: 'accounts', indexes: ["idx_accounts_renamed (known_as) WHERE known_as > ''"] },
]
