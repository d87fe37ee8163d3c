/**
 * Definitions of the account groups for customers and suppliers, which several migrations create and repair.
 */
import type { Connection } from '../connection.ts'
import {
  accountsWithCode,
  CURRENT_ASSET,
  CURRENT_LIABILITY,
  GROUP,
  type NewAccount,
  updateAccount,
} from './chart.ts'

export const CURRENT_LIABILITIES: NewAccount = {
  code: '23',
  name_ar: 'إلتزامات متداولة',
  name_en: 'Current Liabilities',
  parent: '2',
  ...CURRENT_LIABILITY,
  ...GROUP,
  is_system: 1,
}

export const LOCAL_SUPPLIERS: NewAccount = {
  code: '231000',
  name_ar: 'موردون محليون',
  name_en: 'Local Suppliers',
  parent: '231',
  ...CURRENT_LIABILITY,
  ...GROUP,
  is_system: 1,
}

export const FOREIGN_SUPPLIERS: NewAccount = {
  code: '231001',
  name_ar: 'موردون خارجيون',
  name_en: 'Foreign Suppliers',
  parent: '231',
  ...CURRENT_LIABILITY,
  ...GROUP,
  is_system: 1,
}

export const LOCAL_CUSTOMERS: NewAccount = {
  code: '122000',
  name_ar: 'عملاء محليون',
  name_en: 'Local Customers',
  parent: '122',
  ...CURRENT_ASSET,
  ...GROUP,
}

export const EXTERNAL_CUSTOMERS: NewAccount = {
  code: '122001',
  name_ar: 'عملاء خارجيون',
  name_en: 'External Customers',
  parent: '122',
  ...CURRENT_ASSET,
  ...GROUP,
}

/** Restores the names of these accounts and makes them groups, in all companies that have them. */
export function restoreGroups(connection: Connection, ...groups: readonly NewAccount[]): void {
  for (const { code, name_ar, name_en } of groups) {
    for (const { id } of accountsWithCode(connection, code))
      updateAccount(connection, id, { name_ar, name_en, ...GROUP })
  }
}
