import assert from 'node:assert/strict'
import { describe, it } from 'node:test'
import { useRealPasswordCost } from '../../tests/passwordCost.ts'
import {
  generateId,
  generateSecureTemporaryPassword,
  generateToken,
  hashPassword,
  sha256,
  verifyPassword,
  withKeys,
} from './passwords.ts'

useRealPasswordCost()

describe('a stored password', () => {
  const stored = hashPassword('Nile-2026')
  const [salt, key] = stored.split(':')
  // Created with another tool, so that a change of the key derivation is noticed. Existing accounts depend on
  // it.
  const known =
    '000102030405060708090a0b0c0d0e0f:cccffb27de05f71596ac4dc6c37261d2918f276a1beba5095c09d0feb2269526c6fce83e6cf5582650e674c689a25d51bebf92f588e6b1ae70c8b43b865ae35e'

  const cases: [string, unknown, unknown, boolean][] = [
    ['the correct password', 'Nile-2026', stored, true],
    ['the correct password for a hash from another tool', 'كلمة السر', known, true],
    ['another case', 'nile-2026', stored, false],
    ['the correct password with direction marks', '\u200FNile-2026\u200E', stored, true],
    [
      'a password that was stored with direction marks',
      'Nile-2026',
      hashPassword('\u202BNile-2026\u202C'),
      true,
    ],
    ['direction marks that an early version has stored', '\u200FNile', sha256('\u200FNile'), true],
    ['surrounding blanks', ' Nile-2026', stored, false],
    ['an empty password', '', stored, false],
    ['a password that is no text', ['Nile-2026'], stored, false],
    ['a missing hash', 'Nile-2026', null, false],
    ['a key that is too long', 'Nile-2026', `${stored}00`, false],
    ['a key that is cut off', 'Nile-2026', stored.slice(0, -2), false],
    ['a third field', 'Nile-2026', `${salt}:${key}:`, false],
    ['a hash of an early version', 'Nile-2026', sha256('Nile-2026'), true],
    ['a hash of an early version in capitals', 'Nile-2026', sha256('Nile-2026').toUpperCase(), false],
  ]
  for (const [name, password, hash, expected] of cases)
    it(`${expected ? 'accepts' : 'refuses'} ${name}`, () =>
      assert.equal(verifyPassword(password, hash), expected))

  it('has a new salt each time, and cannot be empty', () => {
    assert.match(stored, /^[0-9a-f]{32}:[0-9a-f]{128}$/)
    assert.notEqual(hashPassword('Nile-2026'), stored)
    assert.throws(() => hashPassword(''), /^TypeError: Password must be a non-empty string$/)
  })
})

it('lets callers take turns, so that one with many attempts delays only himself', async () => {
  const order: string[] = []
  const attempt = (from: string, assertAllowed?: () => void) =>
    withKeys('x', ['salt:key'], () => order.push(from), { from, assertAllowed })
  const guesses = Array.from({ length: 20 }, () => attempt('10.0.0.1'))
  await Promise.all([attempt('10.0.0.2'), attempt('10.0.0.3')])
  assert.ok(order.length < 20, order.join())
  // `assertAllowed` runs when the caller's turn comes, not before.
  const called = Promise.withResolvers<number>()
  const refused = attempt('10.0.0.1', () => {
    called.resolve(order.length)
    throw new Error('no more')
  })
  await assert.rejects(refused, { message: 'no more' })
  assert.ok((await called.promise) >= 18, order.join())
  await Promise.all(guesses)
})

it('generates tokens and ids in their formats', () => {
  assert.match(generateToken(), /^[0-9a-f]{64}$/)
  assert.match(generateToken(16), /^[0-9a-f]{32}$/)
  assert.match(generateId(), /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/)
})

it('generates temporary passwords with every kind of character and no ambiguous ones', () => {
  for (let i = 0; i < 200; i++) {
    const password = generateSecureTemporaryPassword()
    assert.match(password, /^(?=.*[A-Z])(?=.*[a-z])(?=.*\d)(?=.*[!@#$%&*])[^IOlo01]{12}$/)
  }
  assert.equal(generateSecureTemporaryPassword(2).length, 4)
})
