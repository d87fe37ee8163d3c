import assert from 'node:assert/strict'
import { it } from 'node:test'
import { Connection } from './connection.ts'
import { containing } from './sql.ts'

it('a text search ignores Arabic spelling variants and the script of digits, and finds nothing else', () => {
  const file = new Connection(':memory:', [])
  file.exec('CREATE TABLE texts (one, other)')
  const isFound = (typed: string, one: string, other: string | null = null) => {
    file.run('DELETE FROM texts')
    file.run('INSERT INTO texts VALUES (?, ?)', one, other)
    const { sql, params } = containing(['one', 'other'], typed) ?? { sql: 'TRUE', params: [] }
    return file.get(`SELECT 1 FROM texts WHERE ${sql}`, ...params) !== undefined
  }
  const writings: [typed: string, one: string, other?: string][] = [
    ['احمد', 'منى', 'الأستاذ أحمد'],
    ['أُحمد', 'شركة احمـــد'],
    ['مؤسسه الهيئة', 'موسسة الهييه'],
    ['010', 'هاتف ٠١٠٥'],
    ['٠١٠', '20105'],
    ['۰۱۰', '٢٠١٠٥'],
    ['inv-5', 'INV-٥٠'],
    ['50%', 'خصم ٥٠%'],
    ['a_b', 'XA_B'],
    ['محمد علي', 'محمد  على'],
    ['محمد  علي', 'محمد\u00A0علي'],
    ['01012345678', '٠١٠ ١٢٣٤ ٥٦٧٨'],
    ['010 1234', '01012345678'],
    [' ', 'x'],
  ]
  for (const [typed, ...stored] of writings)
    assert.ok(isFound(typed, ...stored), `${typed} is not found in ${stored}.`)
  for (const [typed, stored, other] of [
    ['احمد', 'حامد'],
    ['حمد', 'محمود'],
    ['010', '0110'],
    ["'", 'x'],
    ['50%', 'رقم 501'],
    ['a_b', 'acb'],
    ['%', 'x'],
    ['1234', '12', '34'],
  ] as const)
    assert.ok(!isFound(typed, stored, other), `${typed} is found in ${stored}.`)
  file.close()
})
