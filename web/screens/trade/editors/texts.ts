/** The texts in which new and corrected sales and purchase invoices differ. */
import { isolateLeftToRight } from '../../../../core/text.ts'
import type { Side } from '../sides.ts'

interface Texts {
  prefix: 'sinv' | 'pinv'
  title: string
  party: string
  partyHint: string
  /** The button that adds a missing party, and the `erpModules` member that it calls. */
  addParty: { text: string; call: 'openAddCustomerModal' | 'openAddSupplierModal' }
  partyId: 'customer_id' | 'supplier_id'
  warehouse: string
  noWarehouse: string
  account: string
  noAccount: string
  remaining: string
  /** The label of the party's advance payments. */
  credit: string
  noParty: string
  /** The description of a line for which the user has typed none. */
  unnamedLine: string
  /** The message after posting. `paid` precedes the amount that was paid at once. */
  posted: string
  paid: string
  /** The message after saving a draft. */
  draft: string
  /** The title for a stored invoice. */
  correctionTitle: string
  /** The warning about correcting a posted invoice. */
  correctionWarning: string
  /** The message after saving a correction. */
  corrected: string
  states: Record<'paid' | 'partial' | 'unpaid', string>
}

export const INVOICES: Record<Side, Texts> = {
  sales: {
    prefix: 'sinv',
    title: 'إنشاء فاتورة مبيعات جديدة',
    party: 'العميل',
    partyHint: `ابحث بكود العميل (${isolateLeftToRight('CUST-...')}) أو الاسم (عربي / English)...`,
    addParty: { text: '+ إضافة عميل', call: 'openAddCustomerModal' },
    partyId: 'customer_id',
    warehouse: 'مخزن الصرف',
    noWarehouse: 'يرجى اختيار مخزن الصرف قبل ترحيل الفاتورة.',
    account: 'حساب التحصيل / الخزينة',
    noAccount: 'يرجى اختيار حساب التحصيل / الخزينة لإيداع الدفعة النقدية.',
    remaining: 'المتبقي على العميل',
    credit: 'رصيد لصالح العميل',
    noParty: 'اختر العميل الذي يُقيد عليه المتبقي، أو سجّل سداد الفاتورة كاملة.',
    unnamedLine: 'بند مبيعات',
    posted: 'تم حفظ وترحيل فاتورة المبيعات',
    paid: ' وسداد دفعة بقيمة ',
    draft: 'تم حفظ فاتورة المبيعات كمسودة بنجاح.',
    correctionTitle: 'تعديل فاتورة مبيعات',
    correctionWarning: 'حفظ التعديلات سيقوم بضبط رصيد العميل وتسوية حركات المخزون تلقائياً.',
    corrected: 'تم حفظ تعديلات فاتورة المبيعات بنجاح.',
    states: {
      paid: 'مدفوعة بالكامل (Fully Paid)',
      partial: 'مدفوعة جزئياً (Partially Paid)',
      unpaid: 'غير مدفوعة / آجلة (Credit Sale)',
    },
  },
  purchases: {
    prefix: 'pinv',
    title: 'إنشاء فاتورة مشتريات جديدة',
    party: 'المورد',
    partyHint: 'ابحث بكود المورد أو الاسم (عربي / English)...',
    addParty: { text: '+ إضافة مورد', call: 'openAddSupplierModal' },
    partyId: 'supplier_id',
    warehouse: 'مخزن الاستلام',
    noWarehouse: 'يرجى اختيار مخزن الاستلام قبل ترحيل الفاتورة.',
    account: 'حساب الصرف / الخزينة',
    noAccount: 'يرجى اختيار حساب الصرف / الخزينة لسداد الدفعة للمورد.',
    remaining: 'المتبقي للمورد',
    credit: 'رصيد لنا لدى المورد',
    noParty: 'اختر المورد الذي يُقيد له المتبقي، أو سجّل سداد الفاتورة كاملة.',
    unnamedLine: 'بند مشتريات',
    posted: 'تم حفظ وترحيل فاتورة المشتريات',
    paid: ' وإثبات السداد بقيمة ',
    draft: 'تم حفظ مسودة فاتورة المشتريات بنجاح.',
    correctionTitle: 'تصحيح فاتورة مشتريات',
    correctionWarning:
      'إذا غيّرت ما قُيد منها، تُلغى وتحل محلها فاتورة جديدة برقم جديد، وينتقل إليها ما سُدد، حتى لو بيعت بضاعتها.',
    corrected: 'تم تصحيح فاتورة المشتريات بنجاح.',
    states: {
      paid: 'مسددة بالكامل (Fully Paid)',
      partial: 'مسددة جزئياً (Partially Paid)',
      unpaid: 'غير مسددة / آجلة (Credit Purchase)',
    },
  },
}
