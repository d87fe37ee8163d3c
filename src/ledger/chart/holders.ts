import { isExternalSector, isForeignSupplierType } from './guaranteed.ts'
import type { GuaranteedCode } from './guaranteedChart.ts'
import { FIRST_WAREHOUSE, OLD_INVENTORY } from './inventoryAccounts.ts'

/** A customer, supplier, employee or warehouse that owns an account. Has no id before it is stored. */
export interface Holder {
  id?: string
  name?: string | null
  first_name?: string | null
  last_name?: string | null
  /** English name of the account, if it differs from `name`. */
  name_en?: string | null
  sector?: string | null
  supplier_type?: string | null
  /** The default warehouse takes over the inventory account of the template. */
  is_default?: number | null
  balance?: number | null
  account_id?: string | null
  advance_account_id?: string | null
}

export interface Kind {
  table: 'customers' | 'suppliers' | 'employees' | 'warehouses'
  link: 'account_id' | 'advance_account_id'
  parentCode(holder: Holder): GuaranteedCode
  /** Account names for a holder without a name, and the prefix before a holder's name. */
  unnamed: readonly [string, string]
  prefix?: readonly [string, string]
  /** Properties that are brought back in line with the holder whenever the account is requested. */
  syncedWithHolder: readonly ('name' | 'parent' | 'posting')[]
  /** Set for parties, whose balance is stored on the account as well: the side on which it grows. */
  balance?: 'DEBIT' | 'CREDIT'
  /** If two holders share an account, the requested one gets an account of its own. */
  neverShared?: true
  /** Codes of accounts that are never matched by name. */
  excluded?: readonly string[]
  /** Other places where an account with the holder's name is searched, by the code of its proper parent. */
  misplacedAccounts?: { [parentCode: string]: { below?: readonly string[]; codes?: string } }
  /** Codes of existing accounts that the holder takes over regardless of their names. */
  takesOver?(holder: Holder): readonly string[]
}

const SUPPLIER_GROUPS = ['231', '231000', '231001']

export const KINDS = {
  customer: {
    table: 'customers',
    link: 'account_id',
    parentCode: ({ sector }) => (isExternalSector(sector) ? '122001' : '122000'),
    unnamed: ['عميل', 'Customer'],
    syncedWithHolder: ['name', 'parent'],
    balance: 'DEBIT',
    neverShared: true,
    excluded: ['1220000', '1221000', '1220010'],
    misplacedAccounts: { '122001': { codes: '1221*' } },
  },
  supplier: {
    table: 'suppliers',
    link: 'account_id',
    parentCode: ({ supplier_type }) => (isForeignSupplierType(supplier_type) ? '231001' : '231000'),
    unnamed: ['مورد', 'Supplier'],
    syncedWithHolder: ['name', 'parent'],
    balance: 'CREDIT',
    neverShared: true,
    excluded: ['2310000', '2311000', '2310010'],
    misplacedAccounts: {
      '231000': { below: SUPPLIER_GROUPS },
      '231001': { below: SUPPLIER_GROUPS, codes: '2311*' },
    },
  },
  /** Prepayments of a customer, before there is an invoice. */
  advance: {
    table: 'customers',
    link: 'advance_account_id',
    parentCode: () => '233001',
    unnamed: ['دفعات مقدمة من العميل', 'Customer Advances'],
    prefix: ['دفعات مقدمة - ', 'Customer Advances - '],
    syncedWithHolder: ['name'],
  },
  employee: {
    table: 'employees',
    link: 'account_id',
    parentCode: () => '235',
    unnamed: ['موظف', 'Employee'],
    syncedWithHolder: ['name', 'parent', 'posting'],
  },
  warehouse: {
    table: 'warehouses',
    link: 'account_id',
    parentCode: () => '123',
    unnamed: ['مستودع', 'مستودع'],
    syncedWithHolder: ['name', 'parent'],
    excluded: [OLD_INVENTORY],
    takesOver: ({ is_default }) => [OLD_INVENTORY, ...(is_default ? [FIRST_WAREHOUSE] : [])],
  },
} satisfies Record<string, Kind>

export type LinkedKind = keyof typeof KINDS

/** Kinds of holders with a balance: customers and suppliers. */
export const PARTIES = Object.values<Kind>(KINDS).filter(({ balance }) => balance)
