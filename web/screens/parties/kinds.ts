/** The fields and texts in which the dialogs of customers and suppliers differ. */
import { CUSTOMER_SECTORS, SUPPLIER_TYPES } from '../../../core/choices.ts'
import type { Party } from '../../../src/parties/kinds.ts'
import type { AccountingMutation } from '../accounting/changes.ts'
import type { Side } from '../trade/sides.ts'

export interface PartyDialogKind {
  side: Side
  statement: 'CUSTOMER' | 'SUPPLIER'
  /** The prefix of its field ids. */
  prefix: 'cust' | 'sup'
  mutation: AccountingMutation
  group: {
    field: 'sector' | 'supplier_type'
    id: 'sector' | 'type'
    label: string
    hint: string
    /** Domestic first, then foreign. Foreign customers are stored as `GOVERNMENT`. */
    choices: readonly [GroupChoice, GroupChoice]
    /** Stored values that mean foreign, in upper case. */
    abroad: readonly string[]
  }
  texts: Record<
    | 'add'
    | 'save'
    | 'added'
    | 'edit'
    | 'edited'
    | 'missing'
    | 'remove'
    | 'removed'
    | 'warning'
    | 'code'
    | 'name'
    | 'storedName'
    | 'account'
    | 'nameHint'
    | 'mailHint'
    | 'addressHint',
    string
  >
}

interface GroupChoice {
  id: NonNullable<Party['sector'] | Party['supplier_type']>
  name: string
  parent: string
}

export const CUSTOMER: PartyDialogKind = {
  side: 'sales',
  statement: 'CUSTOMER',
  prefix: 'cust',
  mutation: 'customer-create',
  group: {
    field: 'sector',
    id: 'sector',
    label: 'تصنيف العميل بدليل الحسابات',
    hint: 'سيتم تلقائياً توليد حساب فرعي باسم العميل ورقم متسلسل ضمن المجموعة المختارة.',
    choices: [
      { id: 'PRIVATE', name: CUSTOMER_SECTORS.PRIVATE, parent: '122000' },
      { id: 'GOVERNMENT', name: CUSTOMER_SECTORS.GOVERNMENT, parent: '122001' },
    ],
    abroad: ['GOVERNMENT', 'EXTERNAL', 'FOREIGN'],
  },
  texts: {
    add: 'إضافة عميل جديد',
    save: 'حفظ العميل',
    added: 'تمت إضافة العميل بنجاح.',
    edit: 'تعديل بيانات العميل',
    edited: 'تم تحديث بيانات العميل بنجاح.',
    missing: 'العميل غير موجود.',
    remove: 'حذف العميل',
    removed: 'تم حذف العميل بنجاح.',
    warning:
      'لا يمكن حذف العميل إذا كانت لديه أي فواتير مبيعات مسجلة أو رصيد مالي غير صفري، وذلك لحماية سلامة السجلات المحاسبية والضريبية.',
    code: 'كود العميل',
    name: 'اسم العميل / الشركة',
    storedName: 'اسم العميل / الشركة',
    account: 'حساب الذمم المدينة المرتبط بدليل الحسابات',
    nameHint: 'مثال: شركة النور للتجارة',
    mailHint: 'info@company.com',
    addressHint: 'المدينة، المنطقة',
  },
}

export const SUPPLIER: PartyDialogKind = {
  side: 'purchases',
  statement: 'SUPPLIER',
  prefix: 'sup',
  mutation: 'supplier-create',
  group: {
    field: 'supplier_type',
    id: 'type',
    label: 'تصنيف نوع المورد بدليل الحسابات',
    hint: 'سيتم تلقائياً توليد حساب فرعي باسم المورد ورقم متسلسل ضمن المجموعة المختارة.',
    choices: [
      { id: 'LOCAL', name: SUPPLIER_TYPES.LOCAL, parent: '231000' },
      { id: 'FOREIGN', name: SUPPLIER_TYPES.FOREIGN, parent: '231001' },
    ],
    abroad: ['FOREIGN'],
  },
  texts: {
    add: 'إضافة مورد جديد',
    save: 'حفظ المورد',
    added: 'تمت إضافة المورد بنجاح.',
    edit: 'تعديل بيانات المورد',
    edited: 'تم تحديث بيانات المورد بنجاح.',
    missing: 'المورد غير موجود.',
    remove: 'حذف المورد',
    removed: 'تم حذف المورد بنجاح.',
    warning:
      'لا يمكن حذف المورد إذا كانت لديه أي فواتير مشتريات مسجلة أو رصيد مالي مستحق، وذلك لحماية سلامة السجلات المالية والضريبية.',
    code: 'كود المورد',
    name: 'اسم المورد / المصنع',
    storedName: 'اسم المورد / الشركة',
    account: 'حساب الذمم الدائنة المرتبط بدليل الحسابات',
    nameHint: 'مثال: مصنع الأمل للكابلات',
    mailHint: 'sales@factory.com',
    addressHint: 'المنطقة الصناعية',
  },
}
