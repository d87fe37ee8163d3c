import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  isSensitiveKey,
  translateAction,
  translateEntity,
  translateField,
  translateModule,
  translateRole,
  translateValue,
} from './vocabulary.ts'

test('translates codes in any spelling', () => {
  const cases: [said: string, wanted: string][] = [
    [translateAction(' login '), 'تسجيل الدخول'],
    [translateAction('post-sales invoice'), 'ترحيل فاتورة مبيعات'],
    [translateAction('CREATE_CUSTOMER'), 'إضافة عميل'],
    [translateAction('CREATE_'), 'إضافة سجل عام'],
    [translateAction('UPDATE_FOO_BAR', 'Customer'), 'تعديل عميل'],
    [translateAction('UPDATE_FOO_BAR'), 'تعديل FOO BAR'],
    [translateAction('PRINT_INVOICE'), 'طباعة فاتورة'],
    [translateAction('FOO_BAR', 'Customer'), 'عملية إجرائية: عميل'],
    [translateAction('FOO_BAR', '-'), 'عملية نظام موثقة'],
    [translateAction(''), 'إجراء نظام'],
    [translateEntity('production_order'), 'أمر إنتاج'],
    [translateEntity('SALES_INVOICE'), 'فاتورة مبيعات'],
    [translateEntity('StockCount'), 'Stock Count'],
    [translateEntity('constructor'), 'constructor'],
    [translateEntity('-'), 'سجل عام'],
    [translateModule('Sales'), 'المبيعات والعملاء'],
    [translateModule('stock_moves'), 'stock moves'],
    [translateModule(null), 'النظام العام'],
    [translateRole('ACCOUNTANT'), 'محاسب'],
    [translateRole('Sales Manager'), 'مدير المبيعات'],
    [translateRole('مدير (فرع الجيزة)'), 'مدير'],
    [translateRole('(مؤقت)'), '(مؤقت)'],
    [translateRole(undefined), 'مستخدم نظام'],
    [translateField('invoiceNumber'), 'رقم الفاتورة'],
    [translateField('isclosed'), 'حالة الإغلاق'],
    [translateField('usr_5f0c9a1b'), 'معرف تقني موثق'],
    [translateField('toString'), 'بيانات إضافية'],
    [translateValue(' posted '), 'مرحّل'],
    [translateValue('GOVERNMENT'), 'عملاء خارجيون'],
    [translateValue('SUSPENDED', 'status', 'User'), 'معلق'],
    [translateValue('SUSPENDED', 'status', 'Employee'), 'موقوف عن العمل'],
    [translateValue('IN_PROGRESS', 'status', 'production_order'), 'قيد التشغيل'],
    [translateValue('CASH', 'category'), 'نقدي'],
    [translateValue('CASH', 'paymentMethod'), 'نقداً بالخزينة (Cash)'],
    [translateValue('Jordan', 'country'), 'الأردن'],
    [translateValue('Jordan', 'name'), 'Jordan'],
    [translateValue('شركة النيل'), 'شركة النيل'],
  ]
  for (const [said, wanted] of cases) assert.equal(said, wanted)
})

test('recognises secrets by the names of their fields', () => {
  for (const key of [
    'PASSWORD_HASH',
    'userPassword',
    'session_token',
    'Salt',
    'tokenPin',
    'eta_token_pin',
    'PINCode',
  ])
    assert.ok(isSensitiveKey(key), key)
  for (const key of ['shipping_address', 'spinning', 'basalt', 'username', '', null])
    assert.ok(!isSensitiveKey(key), String(key))
})
