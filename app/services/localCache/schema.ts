/*
 * Describes the local database as data: each table is a name and one string of SQL column
 * definitions, put together when the module loads. Constants hold the columns that recur, and
 * small functions build the tables that come in similar pairs, such as customers and suppliers.
 * TABLES collects the results in an order that matters, because of the REFERENCES clauses, and
 * SEED_ACCOUNTS holds rows for the accounts table. No SQL runs here. The statements in ledger.ts
 * use these table and column names as plain text, so a renamed column has to be changed there too.
 */
import { AMOUNT, NOW, type Table } from '../../../src/db/schema.ts'

/**
 * Keys are text and nothing numbers them automatically, so whoever inserts a row supplies the id,
 * as recordAction does with a random UUID. The seed accounts use readable ids such as acc_101. The
 * table local_company_meta does without this fragment, as its key is company_id.
 */
const ID = 'id TEXT PRIMARY KEY'
/**
 * SQLite has no boolean column type, so the flag is an integer. A row inserted without it gets 1
 * and counts as active.
 */
const ACTIVE = 'is_active INTEGER NOT NULL DEFAULT 1'
/**
 * The fragment is a whole column definition, name included, but without a comma. The column list
 * that uses it has to put the separators around it.
 */
const CREATED = `created_at ${NOW}`
/**
 * A column definition has an effect when the row is inserted, but SQLite does not renew the value
 * on a later UPDATE. Each statement that changes such a row has to set updated_at itself, as
 * posting and cancelling a journal entry do.
 */
const UPDATED = `updated_at ${NOW}`

/**
 * Extra columns in terms are placed directly before the is_active column, so they must end with
 * their own comma, as credit_limit does for customers. For suppliers terms is empty and leaves
 * only a space, which SQL ignores. Without that comma the two definitions would run together into
 * one. The code is unique within each table, so a customer and a supplier may both have the code
 * 'A1'.
 */
const party = (name: string, terms = ''): Table => ({
  name,
  columns: `${ID}, code TEXT NOT NULL UNIQUE, name TEXT NOT NULL, phone TEXT, email TEXT, tax_number TEXT,
    balance ${AMOUNT}, ${terms} ${ACTIVE}, ${CREATED}`,
})

/**
 * The arguments become parts of names: 'sales' and 'customer' give the table sales_returns with
 * customer_id and customer_name. The types would also accept 'sales' with 'supplier', so the
 * caller has to pair them correctly. Inside this function, party is the text argument and hides
 * the function above. No column has a REFERENCES clause, so the database does not check that the
 * invoice, party, warehouse or journal entry exists. Nor is return_number declared UNIQUE, unlike
 * the entry_number of journal entries.
 */
const returns = (side: 'sales' | 'purchase', party: 'customer' | 'supplier'): Table => ({
  name: `${side}_returns`,
  columns: `${ID}, company_id TEXT NOT NULL, return_number TEXT NOT NULL,
    original_invoice_id TEXT NOT NULL, original_invoice_number TEXT NOT NULL,
    ${party}_id TEXT, ${party}_name TEXT, warehouse_id TEXT, return_date TEXT NOT NULL,
    status TEXT NOT NULL DEFAULT 'DRAFT',
    subtotal ${AMOUNT}, tax_amount ${AMOUNT}, discount_amount ${AMOUNT}, total_amount ${AMOUNT},
    refund_method TEXT DEFAULT 'ON_ACCOUNT', refund_account_id TEXT, refund_amount REAL DEFAULT 0,
    return_reason TEXT, notes TEXT, journal_entry_id TEXT, posted_at TEXT, created_by TEXT, cancelled_at TEXT,
    cancellation_reason TEXT, ${CREATED}, ${UPDATED}`,
})

/** Lines of sales returns have a price and a cost, lines of purchase returns only a cost. */
const returnLines = (side: 'sales' | 'purchase', worth: string, cost = ''): Table => ({
  name: `${side}_return_lines`,
  columns: `${ID}, return_id TEXT NOT NULL, original_line_id TEXT, product_id TEXT, description TEXT,
    original_quantity ${AMOUNT}, quantity ${AMOUNT}, unit TEXT, conversion_factor REAL DEFAULT 1,
    base_quantity REAL DEFAULT 0, ${worth} ${AMOUNT}, discount_rate REAL DEFAULT 0, discount_amount REAL DEFAULT 0,
    tax_rate REAL DEFAULT 0, tax_amount REAL DEFAULT 0, total_amount ${AMOUNT}, warehouse_id TEXT${cost}`,
})

/** The local tables, each after the tables that it references. */
export const TABLES: readonly Table[] = [
  {
    name: 'accounts',
    columns: `${ID}, code TEXT NOT NULL UNIQUE, name_ar TEXT NOT NULL, name_en TEXT, type TEXT NOT NULL, category TEXT,
      balance ${AMOUNT}, ${ACTIVE}, ${CREATED}`,
  },
  {
    name: 'journal_entries',
    columns: `${ID}, entry_number TEXT NOT NULL UNIQUE, date TEXT NOT NULL, description TEXT NOT NULL,
      status TEXT NOT NULL DEFAULT 'DRAFT', total_amount ${AMOUNT}, posted_at TEXT, posted_by TEXT, created_by TEXT,
      ${CREATED}, ${UPDATED}`,
  },
  {
    name: 'journal_lines',
    columns: `${ID}, entry_id TEXT NOT NULL REFERENCES journal_entries(id) ON DELETE CASCADE,
      account_id TEXT NOT NULL REFERENCES accounts(id), debit ${AMOUNT}, credit ${AMOUNT}, memo TEXT,
      cost_center_id TEXT`,
  },
  party('customers', `credit_limit ${AMOUNT},`),
  party('suppliers'),
  {
    name: 'warehouses',
    columns: `${ID}, code TEXT NOT NULL UNIQUE, name TEXT NOT NULL, location TEXT,
      is_default INTEGER NOT NULL DEFAULT 0, ${ACTIVE}`,
  },
  {
    name: 'products',
    columns: `${ID}, sku TEXT NOT NULL UNIQUE, name TEXT NOT NULL, category TEXT, unit TEXT NOT NULL DEFAULT 'PCS',
      cost_price ${AMOUNT}, sale_price ${AMOUNT}, stock_quantity ${AMOUNT}, min_quantity ${AMOUNT}, ${ACTIVE},
      ${CREATED}`,
  },
  {
    name: 'stock_moves',
    columns: `${ID}, move_number TEXT NOT NULL UNIQUE, product_id TEXT NOT NULL REFERENCES products(id),
      warehouse_id TEXT NOT NULL REFERENCES warehouses(id), type TEXT NOT NULL, quantity REAL NOT NULL,
      unit_cost ${AMOUNT}, reference_type TEXT, reference_id TEXT, notes TEXT, ${CREATED}`,
  },
  {
    name: 'boms',
    columns: `${ID}, code TEXT NOT NULL UNIQUE, name TEXT NOT NULL,
      finished_product_id TEXT NOT NULL REFERENCES products(id), yield_quantity REAL NOT NULL DEFAULT 1,
      labor_cost ${AMOUNT}, overhead_cost ${AMOUNT}, notes TEXT, ${CREATED}`,
  },
  {
    name: 'bom_items',
    columns: `${ID}, bom_id TEXT NOT NULL REFERENCES boms(id) ON DELETE CASCADE,
      raw_material_id TEXT NOT NULL REFERENCES products(id), quantity REAL NOT NULL, unit TEXT NOT NULL DEFAULT 'PCS',
      scrap_percentage ${AMOUNT}`,
  },
  {
    name: 'production_orders',
    columns: `${ID}, order_number TEXT NOT NULL UNIQUE, bom_id TEXT NOT NULL REFERENCES boms(id),
      product_id TEXT NOT NULL REFERENCES products(id), target_quantity REAL NOT NULL, produced_quantity ${AMOUNT},
      status TEXT NOT NULL DEFAULT 'DRAFT', start_date TEXT, end_date TEXT, ${CREATED}`,
  },
  {
    name: 'employees',
    columns: `${ID}, code TEXT NOT NULL UNIQUE, name TEXT NOT NULL, national_id TEXT, department TEXT, position TEXT,
      basic_salary ${AMOUNT}, hire_date TEXT, status TEXT NOT NULL DEFAULT 'ACTIVE', ${CREATED}`,
  },
  {
    name: 'payroll_records',
    columns: `${ID}, employee_id TEXT NOT NULL REFERENCES employees(id), month INTEGER NOT NULL, year INTEGER NOT NULL,
      basic_salary REAL NOT NULL, allowances ${AMOUNT}, deductions ${AMOUNT}, net_salary REAL NOT NULL,
      status TEXT NOT NULL DEFAULT 'DRAFT', ${CREATED}`,
  },
  {
    name: 'projects',
    columns: `${ID}, code TEXT NOT NULL UNIQUE, name TEXT NOT NULL, customer_id TEXT REFERENCES customers(id),
      budget ${AMOUNT}, spent ${AMOUNT}, status TEXT NOT NULL DEFAULT 'ACTIVE', ${CREATED}`,
  },
  {
    name: 'expenses',
    columns: `${ID}, category TEXT NOT NULL, amount REAL NOT NULL, payment_method TEXT NOT NULL DEFAULT 'CASH',
      date TEXT NOT NULL, description TEXT, project_id TEXT REFERENCES projects(id), ${CREATED}`,
  },
  {
    name: 'local_audit_trail',
    columns: `${ID}, user_id TEXT, action TEXT NOT NULL, entity_type TEXT NOT NULL, entity_id TEXT, details TEXT,
      timestamp ${NOW}`,
  },
  {
    name: 'local_company_meta',
    columns: `company_id TEXT PRIMARY KEY, name TEXT NOT NULL, email TEXT, phone TEXT, company_type TEXT, currency TEXT,
      timezone TEXT, address TEXT, tax_number TEXT, commercial_register TEXT, status TEXT NOT NULL DEFAULT 'ACTIVE',
      updated_at TEXT, last_synced_at ${NOW}`,
  },
  {
    name: 'local_users_cache',
    columns: `${ID}, company_id TEXT NOT NULL, name TEXT NOT NULL, username TEXT NOT NULL, email TEXT, phone TEXT,
      status TEXT NOT NULL DEFAULT 'ACTIVE', role_name TEXT, role_code TEXT, updated_at TEXT, last_synced_at ${NOW}`,
  },
  returns('sales', 'customer'),
  returnLines('sales', 'unit_price', ', unit_cost REAL DEFAULT 0'),
  returns('purchase', 'supplier'),
  returnLines('purchase', 'unit_cost'),
]

/**
 * All the arguments are strings, so the compiler does not notice two that are swapped: the order
 * is id, code, Arabic name, English name, type, category. The property names are those of the
 * columns in accounts. Each code must differ from the others, as that column is UNIQUE. Codes are
 * text and compare as text, so '123' comes after '1100' and before '2100', which is where it
 * stands in the list below.
 */
const account = (
  id: string,
  code: string,
  name_ar: string,
  name_en: string,
  type: string,
  category: string,
) => ({
  id,
  code,
  name_ar,
  name_en,
  type,
  category,
})

// biome-ignore format: a table
export const SEED_ACCOUNTS = [
  account('acc_101', '1010', 'الصندوق والنقدية', 'Cash on Hand', 'ASSET', 'CURRENT_ASSET'),
  account('acc_102', '1020', 'البنك التجاري الدولي (CIB)', 'Bank Account - CIB', 'ASSET', 'CURRENT_ASSET'),
  account('acc_103', '1100', 'العملاء والمدينون', 'Accounts Receivable', 'ASSET', 'CURRENT_ASSET'),
  account('acc_104', '123', 'المخزون', 'Inventory', 'ASSET', 'CURRENT_ASSET'),
  account('acc_201', '2100', 'الموردون والدائنون', 'Accounts Payable', 'LIABILITY', 'CURRENT_LIABILITY'),
  account('acc_202', '2200', 'ضريبة القيمة المضافة المستحقة (VAT)', 'VAT Payable', 'LIABILITY', 'CURRENT_LIABILITY'),
  account('acc_301', '3010', 'رأس مال الشركة', 'Paid-in Capital', 'EQUITY', 'EQUITY'),
  account('acc_302', '3020', 'الأرباح المحتجزة / المرحلة', 'Retained Earnings', 'EQUITY', 'EQUITY'),
  account('acc_401', '4100', 'إيرادات المبيعات والمنتجات', 'Sales Revenue', 'REVENUE', 'OPERATING_REVENUE'),
  account('acc_501', '5100', 'تكلفة البضاعة المباعة (COGS)', 'Cost of Goods Sold', 'EXPENSE', 'COST_OF_SALES'),
  account('acc_502', '5200', 'مصروفات الرواتب والأجور', 'Salaries & Wages', 'EXPENSE', 'OPERATING_EXPENSE'),
  account('acc_503', '5300', 'المصروفات العمومية والإدارية', 'General & Administrative', 'EXPENSE', 'OPERATING_EXPENSE'),
]
