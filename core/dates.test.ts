import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  addDays,
  checkClockDrift,
  daysBetween,
  formatDateOnly,
  formatDateTime,
  formatTimeOnly,
  getLocalDateString,
  getSystemTimezone,
  isRealDate,
  isValidTimezone,
  mapToIanaTimezone,
  parseToUtcDate,
  storedInstant,
  toCanonicalUtc,
} from './dates.ts'

// A zone that differs from both UTC and Cairo, so that using the host's zone by mistake gives a wrong result.
process.env.TZ = 'America/Los_Angeles'

test('stored and received values mean the same instant in every host time zone', () => {
  for (const [value, instant] of [
    ['2026-11-01 21:41:00', '2026-11-01T21:41:00.000Z'],
    [' 2026-11-01 21:41 ', '2026-11-01T21:41:00.000Z'],
    ['2026-11-01T21:41:00.5', '2026-11-01T21:41:00.500Z'],
    ['2026-11-01T21:41:00.123Z', '2026-11-01T21:41:00.123Z'],
    ['2026-11-01T21:41:00+02:00', '2026-11-01T19:41:00.000Z'],
    [1700000000, '2023-11-14T22:13:20.000Z'],
    [1700000000000, '2023-11-14T22:13:20.000Z'],
    ['1700000000', '2023-11-14T22:13:20.000Z'],
    ['1700000000000', '2023-11-14T22:13:20.000Z'],
    [1e11, '1973-03-03T09:46:40.000Z'],
    [new Date(0), '1970-01-01T00:00:00.000Z'],
    ['2026-02-30', '2026-03-02T00:00:00.000Z'],
    ['1969-06-30', '1969-06-30T00:00:00.000Z'],
    ['1969-06-30 12:00:00', null],
    ['2101-01-15 00:00:00', null],
    ['2026-11-01 25:00:00', null],
    ['invoice 12', null],
    ['', null],
    [null, null],
    [Number.NaN, null],
    [new Date(Number.NaN), null],
    [{ date: '2026-11-01' }, null],
  ])
    assert.equal(toCanonicalUtc(value), instant, String(value))
  assert.equal(parseToUtcDate(0)?.getTime(), 0)
})

test('calendar dates never shift, and an instant has the date of the given zone', () => {
  const lateEvening = '2026-03-01 22:30:00'
  for (const [input, zone, date] of [
    [' 2026-03-01 ', 'Pacific/Auckland', '2026-03-01'],
    ['2026-02-30', 'UTC', '2026-02-30'],
    [lateEvening, 'Africa/Cairo', '2026-03-02'],
    [new Date('2026-03-01T22:30:00Z'), 'UTC', '2026-03-01'],
    ['2026-03-01 03:00:00', undefined, '2026-02-28'],
    ['2026-03-01 03:00:00', 'Egypt Standard Time', '2026-02-28'],
  ] as const)
    assert.equal(getLocalDateString(input, zone), date, `${input} in ${zone}`)
})

test('uses the current date if the instant is missing or unreadable', (t) => {
  t.mock.timers.enable({ apis: ['Date'], now: Date.parse('2026-12-31T23:00:00Z') })
  for (const input of [undefined, 'soon', new Date(Number.NaN)])
    assert.equal(getLocalDateString(input, 'Africa/Cairo'), '2027-01-01')
  assert.equal(getLocalDateString(), '2026-12-31')
})

test('date arithmetic is correct across clock changes and leap days', () => {
  assert.equal(addDays('2028-02-28', 1), '2028-02-29')
  assert.equal(addDays('2026-01-01', -1), '2025-12-31')
  assert.equal(addDays('2026-10-31', 30), '2026-11-30')
  assert.equal(daysBetween('2026-03-01', '2026-04-30'), 60)
  assert.equal(daysBetween('2026-01-02', '2025-12-31'), -2)
  assert.deepEqual(
    ['2028-02-29', '2026-02-29', '2026-13-01', '2026-00-10', '2026-1-1', '  2026-01-01', ''].map(isRealDate),
    [true, false, false, false, false, false, false],
  )
  for (const [date, days] of [
    ['', 30],
    ['9999-12-31', 1],
    ['2026-01-01', Number.NaN],
  ] as const)
    assert.throws(() => addDays(date, days), RangeError)
})

test('finds time zones by their IANA and their Windows names', () => {
  for (const [raw, zone] of [
    ['Egypt Standard Time', 'Africa/Cairo'],
    [' egypt standard time ', 'Africa/Cairo'],
    [' Asia/Riyadh ', 'Asia/Riyadh'],
    ['africa/cairo', 'africa/cairo'],
    ['UTC', 'UTC'],
    ['constructor', null],
    ['Mars', null],
    ['', null],
    [5, null],
  ])
    assert.equal(mapToIanaTimezone(raw), zone)
  assert.deepEqual(['', 'Egypt Standard Time', 'Africa/Cairo'].map(isValidTimezone), [false, false, true])
  assert.equal(getSystemTimezone(), 'America/Los_Angeles')
})

test('shows dates and times in Arabic with Latin digits', () => {
  const stored = '2026-11-01 23:30:00'
  const cairo = { timeZone: 'Africa/Cairo' }
  for (const [shown, expected] of [
    [formatDateOnly(stored, cairo), '1 نوفمبر 2026'],
    [formatDateOnly(new Date('2026-11-01T23:30:00Z')), '1 نوفمبر 2026'],
    [formatDateOnly(new Date('2026-11-01T23:30:00Z'), cairo), '2 نوفمبر 2026'],
    [formatDateOnly('2026-00-10'), '-'],
    [formatDateOnly('0000-01-10'), '-'],
    [formatDateOnly(null, { fallback: 'بلا تاريخ' }), 'بلا تاريخ'],
    [formatDateOnly('2026-11-01', { locale: '?' }), '-'],
    [formatDateTime('2026-11-01', cairo), '1 نوفمبر 2026'],
    [formatDateTime('2026-11-01 21:41:00', cairo), '1 نوفمبر 2026 — 11:41 م'],
    [formatDateTime('2026-11-01 21:41:00'), '1 نوفمبر 2026 — 01:41 م'],
    [formatDateTime(stored, { ...cairo, includeTime: false }), '2 نوفمبر 2026'],
    [formatDateTime(stored, { ...cairo, includeSeconds: true, separator: '' }), '2 نوفمبر 202601:30:00 ص'],
    [formatDateTime('قريباً'), 'قريباً'],
    [formatDateTime('قريباً', { fallback: '؟' }), '؟'],
    [formatDateTime(''), '-'],
    [formatDateTime(stored, { locale: '?' }), '2026-11-01T23:30:00.000Z'],
    [formatTimeOnly(stored, cairo), '01:30 ص'],
    [formatTimeOnly(stored, { timeZone: 'Mars' }), '15:30:00'],
    [formatTimeOnly('x'), '-'],
  ])
    assert.equal(shown, expected)
  assert.match(formatDateTime(stored, { timeZone: 'Mars' }), /^1 نوفمبر 2026.* 11:30 م \(UTC\)$/)
})

test('warns a client whose clock is more than five minutes off', () => {
  const server = '2026-11-01T12:00:00.000Z'
  for (const [seconds, minutes] of [
    [300, null],
    [-300, null],
    [301, 5],
    [450, 8],
    [-450, 7],
  ] as const) {
    const drift = checkClockDrift(Date.parse(server) + seconds * 1000, server)
    assert.equal(drift.driftMs, seconds * 1000)
    assert.equal(drift.driftSeconds, seconds)
    assert.equal(drift.isDriftExceeded, minutes !== null)
    assert.equal(drift.warning?.match(/\d+/)?.[0] ?? null, minutes && String(minutes))
  }
  assert.match(checkClockDrift('2026-10-30T12:10:00Z', server).warning ?? '', /بمقدار يومين مقارنة/)
  const unknown = { valid: true, driftMs: 0, driftSeconds: 0, isDriftExceeded: false }
  assert.deepEqual(checkClockDrift('x', server), unknown)
})

test('stores instants in UTC, and the current time if there is none', () => {
  for (const [input, stored] of [
    [new Date('2026-11-01T23:30:05Z'), '2026-11-01 23:30:05'],
    ['2026-11-01T06:30:05+02:00', '2026-11-01 04:30:05'],
    [' 2026-11-01 10:00:00 ', '2026-11-01 10:00:00'],
  ])
    assert.equal(storedInstant(input), stored)
  for (const input of [undefined, '2026-11-01', '2026-99-99 10:00:00'])
    assert.ok(Math.abs(Date.parse(`${storedInstant(input)}Z`) - Date.now()) < 10_000)
})
