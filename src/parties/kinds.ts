import { numberOrZero } from '../../core/numbers.ts'
import { textOf } from '../../core/text.ts'
import type { Row } from '../db/sql.ts'
import { isForeignSupplierType } from '../ledger/chart/guaranteed.ts'
import type { PartnerBalances } from '../ledger/fiscal/maps.ts'

/** A customer or a supplier, as lists and forms show them. */
export interface Party {
  id: string
  company_id: string
  code: string
  name: string
  phone: string
  email: string
  tax_number: string
  address: string
  /** What is open from the year that the company works in or, without any year, altogether. */
  balance: number
  /** What is open altogether: owed by a customer, owed to a supplier. */
  raw_balance: number
  /** What there is to pay now: also what earlier years have left, until somebody has brought it into this one. */
  owed: number
  is_active: number
  /** The account in the ledger. */
  account_id: string
  account_code: string
  account_name: string
  created_at: string
  updated_at: string

  /** Of suppliers only. */
  supplier_type?: 'LOCAL' | 'FOREIGN'

  /** Of customers only, like all that follows. */
  sector?: 'LOCAL' | 'PRIVATE' | 'EXTERNAL' | 'GOVERNMENT'
  credit_limit?: number
  /** Where payments in advance are kept, if there are any. */
  advance_account_id?: string | null
  advance_account_code?: string | null
  advance_account_name?: string | null
}

/** All that customers and suppliers differ in. */
export interface PartyKind {
  table: 'customers' | 'suppliers'
  holder: 'customer' | 'supplier'
  entityType: 'Customer' | 'Supplier'
  module: 'SALES' | 'PURCHASING'
  permission: 'sales.customer' | 'purchasing.supplier'
  idPrefix: string
  codePrefix: string
  /** The accounts that a row names, as its columns begin. */
  accounts: readonly string[]
  /** The column by which the chart parts them, and the value that is kept for what has been said. */
  group: 'sector' | 'supplier_type'
  groupOf(said: unknown): string
  /** What only this kind is asked. */
  ownValues?(data: Readonly<Record<string, unknown>>): Row
  yearBalances: keyof PartnerBalances
  /** Whether an edit without a name leaves the name as it is. Otherwise the name is missed. */
  keepsNameWhenEmpty: boolean
  invoices: 'sales_invoices' | 'purchase_invoices'
  /** The balances that must be nothing before a party can be deleted. */
  settled: readonly ('raw_balance' | 'balance')[]
  /** Tables whose rows go on without their party. */
  losing: readonly string[]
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
  settled: ['raw_balance'],
  losing: ['projects'],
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
  idPrefix: 'sup_',
  codePrefix: 'SUP-',
  accounts: ['account'],
  group: 'supplier_type',
  groupOf: (type) => (isForeignSupplierType(type) ? 'FOREIGN' : 'LOCAL'),
  yearBalances: 'supplierBalanceMap',
  keepsNameWhenEmpty: false,
  invoices: 'purchase_invoices',
  settled: ['raw_balance', 'balance'],
  losing: [],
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

function sectorOf(said: unknown): string {
  const sector = textOf(said).toUpperCase()
  if (sector === 'LOCAL' || sector === 'GOVERNMENT') return sector
  return /^(EXTERNAL|FOREIGN)$|خارج|حكوم/.test(sector) ? 'EXTERNAL' : 'PRIVATE'
}
