/*
 * Checks the percentage and tone of `passwordStrength` with a table of passwords, some of them
 * Arabic.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { passwordStrength } from './passwordStrength.ts'

test('a password is rated as weak as long as the server would refuse it', () => {
  // 'abcdefghijk!' earns 25 + 25 + 20 = 70, yet stays 'danger' because it has no digit.
  const cases: [password: string, percent: number, tone: string][] = [
    ['', 0, 'soft'],
    ['abc1', 30, 'danger'],
    ['abcd1234', 55, 'warning'],
    ['abcd 123', 75, 'success'],
    ['abcdefgh1234', 80, 'success'],
    ['abcdefghijk!', 70, 'danger'],
    ['كلمةسر١٢٣٤', 25, 'danger'],
    ['كلمة-سر-2026', 100, 'success'],
  ]
  for (const [password, percent, tone] of cases) {
    const strength = passwordStrength(password)
    assert.deepEqual([strength.percent, strength.tone], [percent, tone], password)
  }
})
