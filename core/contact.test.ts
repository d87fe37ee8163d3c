import assert from 'node:assert/strict'
import { it } from 'node:test'
import { AUTHORITATIVE_CONTACT_DEFAULTS, isValidEmail, isValidPhone } from './contact.ts'

it('accepts telephone numbers and mail addresses and rejects other texts', () => {
  const { phone, supportPhone, email, supportEmail } = AUTHORITATIVE_CONTACT_DEFAULTS
  const cases: [(value: unknown) => boolean, valid: unknown[], invalid: unknown[]][] = [
    [
      isValidPhone,
      [phone, supportPhone, '1234567', ' (02) 2555-0143 ', '+1234567890123456'],
      [
        '123456',
        '12345678901234567',
        '02 2555 x143',
        '02+25550143',
        '++25550143',
        '٠١٢٣٤٥٦٧',
        25550143,
        null,
      ],
    ],
    [
      isValidEmail,
      [email, supportEmail, ' a.b_c%d+e-f@sub-1.example.co '],
      ['a@b', 'a@b.c', 'a@b.c1', 'a b@c.de', 'a@b@c.de', '@b.cd', 'سلمى@b.cd', 7, null],
    ],
  ]
  for (const [isValid, valid, invalid] of cases) {
    for (const value of valid) assert.ok(isValid(value), String(value))
    for (const value of invalid) assert.ok(!isValid(value), String(value))
  }
})
