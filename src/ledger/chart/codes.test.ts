import assert from 'node:assert/strict'
import { test } from 'node:test'
import { COMPANY, OTHER_COMPANY } from '../../../tests/company.ts'
import { db } from '../../db/connections.ts'
import { insertAccount } from './accounts.ts'
import { generateNextSubAccountCode, rememberDeletedCode } from './codes.ts'

const range = (prefix: string, from: number, to: number, digits = 1) =>
  Array.from({ length: to - from + 1 }, (_, i) => prefix + String(from + i).padStart(digits, '0'))

const cases: { parent: string; used?: string[]; deleted?: string[]; next: string }[] = [
  // Warehouses: the lowest free number, starting with 0.
  { parent: '123', next: '123000' },
  { parent: '123', used: ['123000', '123001'], next: '123002' },
  { parent: '123', used: ['123000'], deleted: ['123001'], next: '123002' },
  { parent: '123', used: ['123000', '123002'], next: '123001' },
  { parent: '123', used: range('123', 0, 999, 3), next: '1231000' },
  // Local customers: the lowest free number without padding, including deleted ones.
  { parent: '122000', used: ['1220000'], next: '1220001' },
  { parent: '122000', used: range('122000', 1, 9), next: '12200010' },
  { parent: '122000', used: ['1220001', '1220003'], deleted: ['1220002'], next: '1220002' },
  // Local suppliers: the same, without deleted ones.
  { parent: '231000', used: ['2310001'], deleted: ['2310002'], next: '2310003' },
  { parent: '231000', used: range('231000', 1, 9), next: '23100010' },
  // All others: one more than the highest number.
  { parent: '122001', used: ['1221000'], next: '1221001' },
  { parent: '122001', used: ['1221000', '1221001', '1221005'], next: '1221006' },
  { parent: '122001', used: ['1221006'], deleted: ['1221007'], next: '1221008' },
  { parent: '122001', used: ['1221-009'], next: '1221010' },
  { parent: '122001', used: ['1221999'], next: '12211000' },
  { parent: '231001', used: ['2311000', '2311004'], next: '2311005' },
  { parent: '235', used: range('235', 1, 12, 3), next: '235013' },
  { parent: '235', deleted: range('235', 0, 3, 3), next: '235001' },
  { parent: '235', deleted: range('235', 0, 4, 3), next: '235005' },
  { parent: '233001', used: range('233001', 0, 2), next: '233001001' },
  { parent: '233001', used: ['233001001', '233001002'], deleted: ['2330011', '23300199'], next: '233001003' },
  { parent: '321', next: '32101' },
  { parent: '321', used: ['32101', '32107'], next: '32108' },
]

const addAccount = (companyId: string, code: string) =>
  insertAccount(companyId, { code, name_ar: code, type: 'ASSET', category: null })

test('continues the numbering below a parent', () => {
  for (const { parent, used = [], deleted = [], next } of cases) {
    db.exec('DELETE FROM accounts; DELETE FROM deleted_account_codes;')
    for (const code of [parent, ...used]) addAccount(COMPANY, code)
    for (const code of deleted) rememberDeletedCode(COMPANY, code)
    addAccount(OTHER_COMPANY, next)
    const after = `below ${parent}, with ${used.at(-1)} in use and ${deleted.at(-1)} deleted`
    assert.equal(generateNextSubAccountCode(COMPANY, parent), next, after)
  }
})

test('does not reuse the known code of a renumbered account', () => {
  db.exec('DELETE FROM accounts; DELETE FROM deleted_account_codes;')
  addAccount(COMPANY, '123')
  insertAccount(COMPANY, {
    code: '1200',
    known_as: '123000',
    name_ar: 'المخزن',
    type: 'ASSET',
    category: null,
  })
  assert.equal(generateNextSubAccountCode(COMPANY, '123'), '123001')
})
