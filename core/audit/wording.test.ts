import assert from 'node:assert/strict'
import { test } from 'node:test'
import { formatDateOnly, formatDateTime } from '../dates.ts'
import { formatValue, getChangesBreakdown, type Reader, withoutSecrets } from './wording.ts'

const HIDDEN = '•••••••• [محمي]'

const records: Record<string, Record<string, string>> = {
  cust_1: { name: 'شركة الأمل', code: 'CUST-0001' },
  prd_1: { name: 'دقيق فاخر' },
  je_1: { description: 'إثبات إيجار', entry_number: 'JE-2026-0007' },
  pord_1: { order_number: 'PRD-0003' },
  user_1: { username: 'salma' },
  lvr_1: { code: 'LVR-0001' },
}
const reader: Reader = { find: (_, id) => records[id] }

test('formats a value as its field requires', () => {
  const cases: [value: unknown, field: string, wanted: string, before?: string][] = [
    [null, 'name', '—', 'لا توجد قيمة سابقة'],
    [true, 'passwordUpdated', 'تم تحديث كلمة المرور', 'تم تحديثها سابقاً'],
    [false, 'password_updated', 'لم تتغير', 'لا توجد قيمة سابقة'],
    ['x', 'client_secret', 'تم تحديث كلمة المرور', HIDDEN],
    ['quarterly', 'periodFrequency', 'ربع سنوي'],
    ['yes', 'markActive', 'غير نشط'],
    [1, 'auto_generate', 'توليد تلقائي'],
    [true, 'isClosed', 'مغلقة'],
    ['0', 'is_locked', 'غير مقفلة'],
    [0, 'is_active', 'غير مفعّل'],
    [true, 'anything', 'مفعّل'],
    [30, 'session_timeout_minutes', '30 دقيقة'],
    [7, 'backup_retention_days', '7 يوماً'],
    [25, 'default_page_size', '25 عناصر / صفحة'],
    [1234.567, 'amount', '١٬٢٣٤٫٥٧'],
    [0, 'amount', '٠'],
    [' POSTED ', 'status', 'مرحّل'],
    ['UPDATE_CUSTOMER', 'action', 'تعديل عميل'],
    ['2026-03-01', 'date', formatDateOnly('2026-03-01')],
    ['2026-03-01T22:30:00Z', 'posted_at', formatDateTime('2026-03-01T22:30:00Z')],
    ['PRD-0003', 'orderNumber', 'رقم أمر الإنتاج: PRD-0003'],
    [[], 'items', 'قائمة فارغة', 'لا توجد عناصر سابقة'],
    [[1, 2], 'items', 'قائمة (2 عناصر)'],
    [{ a: 1 }, 'cost_sync', 'تفاصيل التكلفة'],
    [{ a: 1 }, 'address', 'بيانات تفصيلية'],
  ]
  for (const [value, field, wanted, before = wanted] of cases) {
    assert.equal(formatValue(value, field), wanted, field)
    assert.equal(formatValue(value, field, true), before, `${field} before`)
  }
})

test('shows the record that an id refers to, never the id', () => {
  const cases: [id: string, wanted: string][] = [
    ['cust_1', 'شركة الأمل (CUST-0001)'],
    ['prd_1', 'دقيق فاخر'],
    ['je_1', 'قيد رقم: JE-2026-0007'],
    ['pord_1', 'أمر إنتاج (PRD-0003)'],
    ['user_1', 'salma'],
    ['lvr_1', 'LVR-0001'],
    ['cust_gone', 'عميل مسجل'],
    ['acc_5f0c9a1b', 'حساب مالي مسجل'],
    ['sup_5f0c9a1b', 'مورد مسجل'],
    ['pmt_5f0c9a1b', 'معرف نظام موثق'],
    ['3f1c2a90-6f7e-4a44-9d5c-0a1b2c3d4e5f', 'معرف نظام موثق'],
    ['usr_a.b', 'سجل نظام محمي'],
    ['user_5f0c@nile.local', 'user_5f0c@nile.local'],
  ]
  for (const [id, wanted] of cases) assert.equal(formatValue(id, 'value', false, reader), wanted)
  assert.equal(formatValue('je_1.copy', 'journal_entry_id'), 'قيد يومية مسجل')
})

test('shows times in the time zone of the reader', () => {
  const timeIn = (timeZone: string) => formatValue('2026-03-01T22:30:00Z', 'posted_at', false, { timeZone })
  assert.match(timeIn('Asia/Kuwait'), /^2 .*01:30/)
  assert.match(timeIn('UTC'), /^1 .*10:30/)
})

test('lists only changed fields, in the order of the old values', () => {
  const before = { phone: '5', name: 'أمل', updated_at: 'x', same: { a: 1 }, gone: null, password_hash: 'a' }
  const after =
    '{"password_hash":"b","same":{"a":1},"name":"الأمل","phone":5,"updated_at":"y","shipping_address":"الجيزة"}'
  assert.deepEqual(
    getChangesBreakdown(before, after).map(({ key, oldValue, newValue }) => [key, oldValue, newValue]),
    [
      ['phone', '5', '٥'],
      ['name', 'أمل', 'الأمل'],
      ['gone', 'لا توجد قيمة سابقة', '—'],
      ['password_hash', HIDDEN, 'تم تحديث كلمة المرور'],
      ['shipping_address', 'لا توجد قيمة سابقة', 'الجيزة'],
    ],
  )
  assert.deepEqual(getChangesBreakdown('only a text', null), [])
  assert.equal(getChangesBreakdown(null, { passwordUpdated: false })[0]?.newValue, 'لم تتغير')
})

test('masks secrets in stored values at any depth', () => {
  assert.equal(
    withoutSecrets('{"name":"x","users":[{"token":"t","file_hash":"h"}]}'),
    `{"name":"x","users":[{"token":"${HIDDEN}","file_hash":"${HIDDEN}"}]}`,
  )
  assert.deepEqual(withoutSecrets({ a: { secret: 1 } }), { a: { secret: HIDDEN } })
  for (const stored of ['{ "name" : "x" }', 'password', null]) assert.equal(withoutSecrets(stored), stored)
})
