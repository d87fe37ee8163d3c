import { isExternalSector, isForeignSupplierType } from './guaranteed.ts'
import type { GuaranteedCode } from './guaranteedChart.ts'
import { FIRST_WAREHOUSE, OLD_INVENTORY } from './warehouses.ts'

/** Whoever has an account: a customer, supplier, employee or warehouse. Without an id it is not stored yet. */
export interface Holder {
  id?: string
  name?: string | null
  first_name?: string | null
  last_name?: string | null
  /** What the account is called in English, where that is not the name. */
  name_en?: string | null
  sector?: string | null
  supplier_type?: string | null
  /** The default warehouse takes over the inventory account that the chart came with. */
  is_default?: number | null
  balance?: number | null
  account_id?: string | null
  advance_account_id?: string | null
}

/** What distinguishes the accounts of one kind of holder. */
export interface Kind {
  table: 'customers' | 'suppliers' | 'employees' | 'warehouses'
  link: 'account_id' | 'advance_account_id'
  parentCode(holder: Holder): GuaranteedCode
  /** The account's Arabic and English name if the holder has none, and what stands before the holder's. */
  unnamed: readonly [string, string]
  prefix?: readonly [string, string]
  /** What a linked account takes over whenever it is looked at. */
  follows: readonly ('name' | 'parent' | 'posting')[]
  /** Makes it a party, which keeps the balance of its account: on which side that grows. */
  balance?: 'DEBIT' | 'CREDIT'
  /** Of two holders that share an account, the one that is looked at gets its own. */
  parted?: true
  /** Codes of accounts that never become anybody's by their name. */
  excluded?: readonly string[]
  /** Where an account of the holder's name may have strayed to, by the code of the parent that it belongs to. */
  strays?: { [parentCode: string]: { below?: readonly string[]; codes?: string } }
  /** Codes of accounts that a holder takes over, whatever they are called. */
  inherits?(holder: Holder): readonly string[]
}

const SUPPLIER_GROUPS = ['231', '231000', '231001']

export const KINDS = {
  customer: {
    table: 'customers',
    link: 'account_id',
    parentCode: ({ sector }) => (isExternalSector(sector) ? '122001' : '122000'),
    unnamed: ['عميل', 'Customer'],
    follows: ['name', 'parent'],
    balance: 'DEBIT',
    parted: true,
    excluded: ['1220000', '1221000', '1220010'],
    strays: { '122001': { codes: '1221*' } },
  },
  supplier: {
    table: 'suppliers',
    link: 'account_id',
    parentCode: ({ supplier_type }) => (isForeignSupplierType(supplier_type) ? '231001' : '231000'),
    unnamed: ['مورد', 'Supplier'],
    follows: ['name', 'parent'],
    balance: 'CREDIT',
    parted: true,
    excluded: ['2310000', '2311000', '2310010'],
    strays: { '231000': { below: SUPPLIER_GROUPS }, '231001': { below: SUPPLIER_GROUPS, codes: '2311*' } },
  },
  /** What a customer has paid before there was an invoice. */
  advance: {
    table: 'customers',
    link: 'advance_account_id',
    parentCode: () => '233001',
    unnamed: ['دفعات مقدمة من العميل', 'Customer Advances'],
    prefix: ['دفعات مقدمة - ', 'Customer Advances - '],
    follows: ['name'],
  },
  employee: {
    table: 'employees',
    link: 'account_id',
    parentCode: () => '235',
    unnamed: ['موظف', 'Employee'],
    follows: ['name', 'parent', 'posting'],
  },
  warehouse: {
    table: 'warehouses',
    link: 'account_id',
    parentCode: () => '123',
    unnamed: ['مستودع', 'مستودع'],
    follows: ['name', 'parent'],
    excluded: [OLD_INVENTORY],
    inherits: ({ is_default }) => [OLD_INVENTORY, ...(is_default ? [FIRST_WAREHOUSE] : [])],
  },
} satisfies Record<string, Kind>

export type LinkedKind = keyof typeof KINDS

/** Those with whom the company has accounts to settle. */
export const PARTIES = Object.values<Kind>(KINDS).filter(({ balance }) => balance)
