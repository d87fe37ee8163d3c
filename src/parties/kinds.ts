import { numberOrZero } from '../../core/numbers.ts'
import { textOf } from '../../core/text.ts'
import type { PermissionKey } from '../db/permissionCatalogue.ts'
import type { Row } from '../db/sql.ts'
import type { RequestData } from '../http/requestFields.ts'
import { isForeignSupplierType } from '../ledger/chart/guaranteed.ts'
import type { PartnerBalances } from '../ledger/fiscal/maps.ts'

export interface Party {
  id: string
  company_id: string
  code: string
  name: string
  phone: string
  email: string
  tax_number: string
  address: string
  /** The balance in the viewed fiscal year, or over all years if the company has none. */
  balance: number
  /** The balance over all years: owed by a customer, or to a supplier. */
  raw_balance: number
  /**
   * The amount to pay now: the balance, with those of earlier years until they are brought into the viewed one, and less
   * what a customer has paid in advance.
   */
  owed: number
  is_active: number
  account_id: string
  account_code: string
  account_name: string
  created_at: string
  updated_at: string

  /** Suppliers only. */
  supplier_type?: 'LOCAL' | 'FOREIGN'

  /** This field and the following ones exist for customers only. */
  sector?: 'LOCAL' | 'PRIVATE' | 'EXTERNAL' | 'GOVERNMENT'
  /** Only stored: sales do not check it. */
  credit_limit?: number
  /** The account for advance payments, if there is one. */
  advance_account_id?: string | null
  advance_account_code?: string | null
  advance_account_name?: string | null
}

/** How customers and suppliers differ. */
export interface PartyKind {
  table: 'customers' | 'suppliers'
  holder: 'customer' | 'supplier'
  entityType: 'Customer' | 'Supplier'
  module: 'SALES' | 'PURCHASING'
  permission: 'sales.customer' | 'purchasing.supplier'
  /** Rights to records that show the balance of their party. Payment forms propose an amount by it. */
  balanceKeys: readonly PermissionKey[]
  idPrefix: string
  codePrefix: string
  /** Prefixes of the columns that refer to ledger accounts. */
  accounts: readonly string[]
  /** The column that decides the party's group in the chart of accounts. `groupOf` converts input to a stored value. */
  group: 'sector' | 'supplier_type'
  groupOf(sent: unknown): string
  /** Columns that only this kind has. */
  ownValues?(data: RequestData): Row
  yearBalances: keyof PartnerBalances
  /** Whether an edit with an empty name keeps the old one. Otherwise it is refused. */
  keepsNameWhenEmpty: boolean
  invoices: 'sales_invoices' | 'purchase_invoices'
  /** The balances that must be zero before a party can be deleted. */
  balancesToSettle: readonly ('raw_balance' | 'balance' | 'owed')[]
  /** Tables whose rows stay, without their party, when it is deleted. */
  tablesKeptOnDeletion: readonly string[]
  texts: {
    missing: string
    unknown: string
    nameless: string
    codeTaken(code: string): string
    invoiced: string
    unsettled(balance: number): string
    recorded: string
    created: string
    updated: string
    deleted: string
  }
}

export const CUSTOMERS: PartyKind = {
  table: 'customers',
  holder: 'customer',
  entityType: 'Customer',
  module: 'SALES',
  permission: 'sales.customer',
  balanceKeys: [
    'sales.customer.view',
    'sales.invoice.view',
    'sales.collection.view',
    'accounting.journal.view',
  ],
  idPrefix: 'cust_',
  codePrefix: 'CUST-',
  accounts: ['account', 'advance_account'],
  group: 'sector',
  groupOf: sectorOf,
  ownValues: ({ credit_limit }) => ({
    credit_limit: credit_limit == null ? undefined : numberOrZero(credit_limit),
  }),
  yearBalances: 'customerBalanceMap',
  keepsNameWhenEmpty: true,
  invoices: 'sales_invoices',
  // Money on the account for advance payments is only part of `owed`.
  balancesToSettle: ['raw_balance', 'owed'],
  tablesKeptOnDeletion: ['projects'],
  texts: {
    missing: 'العميل غير موجود.',
    unknown: 'Customer not found.',
    nameless: 'اسم العميل مطلوب ولا يمكن تركه فارغاً.',
    codeTaken: (code) => `كود العميل (${code}) مسجل بالفعل لعميل آخر.`,
    invoiced: 'لا يمكن حذف العميل لوجود فواتير مبيعات مسجلة باسمه.',
    unsettled: (balance) => `لا يمكن حذف العميل لأن حسابه يحمل رصيداً مالياً قائماً (${balance}).`,
    recorded: 'لا يمكن حذف العميل لوجود سندات أو سجلات أخرى مرتبطة به.',
    created: 'تمت إضافة العميل بنجاح.',
    updated: 'تم تحديث بيانات العميل بنجاح.',
    deleted: 'تم حذف العميل بنجاح.',
  },
}

export const SUPPLIERS: PartyKind = {
  table: 'suppliers',
  holder: 'supplier',
  entityType: 'Supplier',
  module: 'PURCHASING',
  permission: 'purchasing.supplier',
  balanceKeys: [
    'purchasing.supplier.view',
    'purchasing.invoice.view',
    'purchasing.invoice.post',
    'purchasing.invoice.cancel',
    'accounting.journal.view',
  ],
  idPrefix: 'sup_',
  codePrefix: 'SUP-',
  accounts: ['account'],
  group: 'supplier_type',
  groupOf: (type) => (isForeignSupplierType(type) ? 'FOREIGN' : 'LOCAL'),
  yearBalances: 'supplierBalanceMap',
  keepsNameWhenEmpty: false,
  invoices: 'purchase_invoices',
  balancesToSettle: ['raw_balance', 'balance'],
  tablesKeptOnDeletion: [],
  texts: {
    missing: 'المورد غير موجود.',
    unknown: 'Supplier not found.',
    nameless: 'اسم المورد مطلوب ولا يمكن تركه فارغاً.',
    codeTaken: (code) => `كود المورد (${code}) مسجل بالفعل لمورد آخر.`,
    invoiced: 'لا يمكن حذف المورد لوجود فواتير مشتريات مرتبطة به.',
    unsettled: (balance) => `لا يمكن حذف المورد لأن حسابه يحمل رصيداً مستحقاً (${balance}).`,
    recorded: 'لا يمكن حذف المورد لوجود سندات أو سجلات أخرى مرتبطة به.',
    created: 'تمت إضافة المورد بنجاح.',
    updated: 'تم تحديث بيانات المورد بنجاح.',
    deleted: 'تم حذف المورد بنجاح.',
  },
}

function sectorOf(sent: unknown): string {
  const sector = textOf(sent).toUpperCase()
  if (sector === 'LOCAL' || sector === 'GOVERNMENT') return sector
  return /^(EXTERNAL|FOREIGN)$|خارج|حكوم/.test(sector) ? 'EXTERNAL' : 'PRIVATE'
}
