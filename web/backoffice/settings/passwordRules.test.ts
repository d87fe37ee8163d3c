import assert from 'node:assert/strict'
import { it } from 'node:test'
import { checkPasswordStrength, passwordFault } from './passwordRules.ts'

it('rates how hard a password is to guess', () => {
  const cases: [password: string, percent: number][] = [
    ['', 0],
    ['abcdefgh', 33],
    ['كلمةسرية', 33],
    ['Abcdef12', 66],
    ['Abcdefgh1234', 100],
    ['Abc-def12', 100],
  ]
  for (const [password, percent] of cases)
    assert.equal(checkPasswordStrength(password).percent, percent, password)
})

it('finds the fault in a new password, ignoring the blanks around it', () => {
  const cases: [current: string, next: string, confirmation: string, fault: RegExp | undefined][] = [
    ['', 'Secret-26', 'Secret-26', /ملء كافة/],
    ['Old-2025', 'Secret-26', 'Secret-27', /غير متطابقين/],
    ['Old-2025', ' short  ', ' short  ', /8 خانات/],
    ['Old-2025', ' Old-2025 ', 'Old-2025', /مختلفة/],
    ['Old-2025', 'Secret-26 ', 'Secret-26', undefined],
  ]
  for (const [currentPassword, newPassword, confirmPassword, fault] of cases) {
    const found = passwordFault({ currentPassword, newPassword, confirmPassword })
    if (fault) assert.match(found ?? '', fault)
    else assert.equal(found, undefined)
  }
})
