/*
 * Pins the exact Arabic text that audit rows produce. The first test goes through actions with a
 * sentence of their own, the second through actions that fall back to the general sentence,
 * including failed ones. Whole strings are compared, so a changed blank, quote or full stop in a
 * template fails here.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { formatAuditDescription, summarizeChanges } from './sentences.ts'
import type { Values } from './values.ts'

test('describes a row in one sentence', () => {
  // Rows hold just the fields that matter to their sentence. In the first one, the action is
  // normalised to `POST_SALES_INVOICE`, the JSON text is parsed, and its `invoice_number` becomes
  // the code. Two zeros are treated differently: a cost difference of 0 is printed, a received
  // quantity of 0 is left out. `LOGIN` falls back to the acting user, but `USER_UPDATED` does not,
  // since the actor need not be the user who was changed.
  const cases: [action: string, row: Values, wanted: string][] = [
    [
      'post-sales invoice',
      { new_values: '{"invoice_number":"INV-7"}' },
      'تم ترحيل فاتورة مبيعات رقم "INV-7".',
    ],
    ['VOID_PURCHASE_INVOICE', {}, 'تم إلغاء فاتورة مشتريات رقم "-".'],
    ['CREATE_SALES_RETURN', { new_values: { return_code: 'SR-1' } }, 'تم إنشاء مردود مبيعات رقم "SR-1".'],
    ['CREATE_CUSTOMER_RECEIPT', { business_code: 'REC-1' }, 'تم إنشاء سند قبض من عميل رقم "REC-1".'],
    ['REVERSE_JOURNAL_ENTRY', { old_values: { entryNumber: 'JE-1' } }, 'تم عكس قيد يومية رقم "JE-1".'],
    [
      'UPDATE_CUSTOMER',
      { resolved_entity_name: 'الأمل', business_code: 'C-1' },
      'تعديل بيانات العميل: الأمل (كود: C-1).',
    ],
    ['ADD_PRODUCT', {}, 'إضافة صنف جديد: صنف جديد.'],
    ['CREATE_WAREHOUSE', { new_values: { name: 'الرئيسي', code: 'W1' } }, 'إضافة مستودع جديد: الرئيسي.'],
    ['GENERATE_ACCOUNTING_PERIODS', {}, 'تم إنشاء 12 فترة محاسبية دورية للسنة المالية بنجاح.'],
    [
      'GENERATE_ACCOUNTING_PERIODS',
      { new_values: { count: 4 } },
      'تم إنشاء 4 فترة محاسبية دورية للسنة المالية بنجاح.',
    ],
    [
      'BOM_COST_SYNC',
      { new_values: { productName: 'خبز', difference: 0 } },
      'تم تحديث ومزامنة تكاليف قائمة المواد وشجرة المنتج للمنتج "خبز" (فرق التكلفة: ٠) بنجاح.',
    ],
    [
      'BOM_STATUS_CHANGE',
      { new_values: { is_active: '1', code: 'B1' } },
      'تم تعطيل قائمة المواد (BOM) كود "B1".',
    ],
    [
      'PROD_ORDER_CREATE',
      { new_values: { orderNumber: 'PRD-1', targetQuantity: 1500 } },
      'تم إنشاء أمر إنتاج وتصنيع رقم "PRD-1" بكمية مستهدفة 1500.',
    ],
    [
      'PROD_ORDER_RELEASE',
      { business_code: 'PRD-1' },
      'تم إطلاق أمر الإنتاج رقم "PRD-1" للتشغيل وخط الإنتاج.',
    ],
    [
      'PROD_FG_RECEIPT',
      { business_code: 'PRD-1', new_values: { quantity: 0 } },
      'تم استلام منتج تام الصنع من أمر الإنتاج رقم "PRD-1".',
    ],
    ['LOGIN', { user_name: 'سلمى' }, 'تم تسجيل الدخول بنجاح للمستخدم "سلمى".'],
    ['LOGOUT', {}, 'تسجيل خروج من النظام.'],
    ['USER_UPDATED', { user_name: 'سلمى' }, 'تم تحديث بيانات المستخدم.'],
    [
      'UNAUTHORIZED_ATTEMPT',
      { new_values: { required_permissions: ['a.b', 'c.d'] } },
      'محاولة وصول غير مصرح بها لعملية محمية بالنظام [a.b, c.d]. تم رفض الطلب وتسجيل المحاولة رقابياً.',
    ],
    [
      'UPDATE_TX_SECURITY_CONFIG',
      { new_values: '{"enabled":false}' },
      'تم تحديث وتعطيل إعدادات الأمان والرقابة المالية ومكافحة التلاعب بالسجلات.',
    ],
  ]
  for (const [action, row, wanted] of cases) assert.equal(formatAuditDescription({ action, ...row }), wanted)
  // Without a row there is no action to look up, so a fixed sentence is expected instead of an
  // error.
  assert.equal(formatAuditDescription(null), 'عملية نظام موثقة بنجاح.')
})

test('uses a general sentence for an action without its own', () => {
  // The module is given but appears in none of the approval texts: it is mentioned only if a
  // successful action names no record, as in the leave request.
  const approval = { entity_type: 'Customer', module: 'SECURITY' }
  const cases: [row: Values, wanted: string][] = [
    [
      { action: 'APPROVE_LEAVE_REQUEST', module: 'HR' },
      'تم تنفيذ اعتماد طلب إجازة في الموارد البشرية بنجاح.',
    ],
    [
      { action: 'MANAGER_AUTH_SUCCESS', ...approval, resolved_entity_name: 'الأمل' },
      'تمت عملية موافقة المدير على عميل "الأمل" بنجاح.',
    ],
    [
      { action: 'MANAGER_AUTH_SUCCESS', ...approval, business_code: 'C-1' },
      'تمت عملية موافقة المدير على عميل  (كود: C-1) بنجاح.',
    ],
    // A failure must not read like a success.
    [
      { action: 'MANAGER_AUTH_FAILED', ...approval, resolved_entity_name: 'الأمل' },
      'فشل التحقق من موافقة المدير: عميل "الأمل".',
    ],
    [{ action: 'MANAGER_AUTH_FAILED', ...approval }, 'فشل التحقق من موافقة المدير.'],
  ]
  for (const [row, wanted] of cases) assert.equal(formatAuditDescription(row), wanted)
  // The values are passed as the old ones and no new ones are given, so the name has to be found
  // in the old values, as for a deleted record.
  assert.equal(summarizeChanges('DELETE_SUPPLIER', 'Supplier', { name: 'الدلتا' }), 'حذف المورد: الدلتا.')
})
