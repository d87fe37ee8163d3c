/*
 * Releases six party codes, builds the chain 31, 311, 311006 for the cost of goods sold from the
 * top down, and sets which party accounts are groups and which take postings.
 */
import {
  accountByCode,
  accountsWithCode,
  companyIds,
  ensureAccount,
  ensureKind,
  ensurePlaced,
  GROUP,
  type NewAccount,
  POSTING,
  releaseCodes,
  setKind,
} from './chart.ts'
import type { Migration } from './registry.ts'

const COST = { type: 'EXPENSE', category: 'COST_OF_GOODS_SOLD', is_system: 1 } as const

const COST_OF_REVENUE: NewAccount = {
  code: '31',
  name_ar: 'تكلفة الايرادات',
  name_en: 'Cost of Revenue',
  ...COST,
  ...GROUP,
  parent: '3',
}

const COST_OF_GOODS: NewAccount = {
  code: '311',
  name_ar: 'تكلفة البضاعة المباعة',
  name_en: 'Cost of Goods Sold',
  ...COST,
  ...GROUP,
  parent: '31',
}

export const v31: Migration = {
  version: 31,
  name: '031_fix_local_customer_supplier_sequences_and_cogs_posting',
  description:
    'Releases the first codes of customers and suppliers; account 311006 for the cost of goods sold',
  up(connection) {
    releaseCodes(connection, '1220001', '1220002', '1220003', '2310001', '2310002', '2310003')
    for (const companyId of companyIds(connection)) {
      // Account 31 is needed here as the parent of a new 311, so a company that already has 311
      // doesn't get it.
      if (!accountByCode(connection, companyId, COST_OF_GOODS.code))
        ensureAccount(connection, companyId, COST_OF_REVENUE)
      ensureKind(connection, companyId, COST_OF_GOODS)
      // POSTING is spread after COST_OF_GOODS and so replaces its GROUP fields; the names, type
      // and category carry over to 311006.
      ensurePlaced(connection, companyId, {
        ...COST_OF_GOODS,
        ...POSTING,
        code: '311006',
        parent: COST_OF_GOODS.code,
      })
    }
    for (const { id } of accountsWithCode(connection, '122000', '231000')) setKind(connection, id, GROUP)
    for (const { id } of accountsWithCode(connection, '1220000', '2310000')) setKind(connection, id, POSTING)
  },
}
