/** The texts in which sales and purchase returns differ. */
import type { PaperKind } from '../documents/paper.ts'
import type { Side } from '../sides.ts'

interface Texts {
  /** The prefix of its element ids. */
  prefix: 'sret' | 'pret'
  create: string
  correct: string
  intro: string
  invoice: string
  invoiceHint: string
  noInvoice: string
  choose: string
  warehouse: string
  reason: string
  onAccount: string
  inCash: string
  refundAccount: string
  refundNote: string
  noRefundAccount: string
  sums: Record<'discount' | 'tax' | 'total', string>
  askCash: string
  askAccount: string
  doneCash: string
  donePosted: string
  doneDraft: string
  view: string
  viewWarehouse: string
  viewAccount: string
  rate: string
  settledCash: string
  settledAccount: string
  voucher: string
  askPost: string
  cancelTitle: string
  cancelWarning: string
  paper: PaperKind
  file: string
  paperTitle: string
}

export const RETURNS: Record<Side, Texts> = {
  sales: {
    prefix: 'sret',
    create: 'إنشاء فاتورة مردود مبيعات (إشعار دائن)',
    correct: 'تصحيح مردود مبيعات',
    intro: 'حدد فاتورة المبيعات الأصلية والكميات المراد إرجاعها للمخزن وتخفيضها من حساب العميل',
    invoice: 'فاتورة المبيعات الأصلية',
    invoiceHint: 'ابحث برقم الفاتورة، اسم العميل، أو الكود...',
    noInvoice: 'يرجى تحديد فاتورة المبيعات الأصلية.',
    choose: 'يرجى اختيار أو البحث عن فاتورة مبيعات أعلاه لعرض الأصناف القابلة للإرجاع.',
    warehouse: 'مستودع الاستلام',
    reason: 'مثال: عيوب تصنيع، زيادة بالطلب، خطأ في المواصفات...',
    onAccount: 'إشعار دائن بحساب العميل (تخفيض المديونية)',
    inCash: 'سداد نقدي فوري للعميل',
    refundAccount: 'حساب الصرف (الخزينة أو البنك)',
    refundNote:
      'سيتم إصدار سند صرف للعميل تلقائياً في قايمة المالية والمحاسبة وخصم المبلغ من الحساب المختار عند الترحيل.',
    noRefundAccount: 'يرجى اختيار حساب الخزينة أو البنك لإتمام السداد النقدي الفوري.',
    sums: {
      discount: 'عكس الخصم المسموح به:',
      tax: 'عكس ضريبة القيمة المضافة:',
      total: 'صافي المستحق للعميل:',
    },
    askCash:
      'هل أنت متأكد من رغبتك في اعتماد وترحيل مردود المبيعات؟ سيتم إرجاع البضاعة للمخزن وإصدار سند صرف نقدي/بنكي فوري للعميل في المالية والمحاسبة.',
    askAccount:
      'هل أنت متأكد من رغبتك في اعتماد وترحيل مردود المبيعات؟ سيتم إرجاع البضاعة للمخزن وتخفيض مديونية العميل وإثبات إشعار دائن على حسابه تلقائياً.',
    doneCash: 'تم اعتماد مردود المبيعات وإصدار سند الصرف النقدي بنجاح.',
    donePosted: 'تم اعتماد وترحيل مردود المبيعات بنجاح.',
    doneDraft: 'تم حفظ مردود المبيعات كمسودة.',
    view: 'مردود مبيعات:',
    viewWarehouse: 'المستودع المستلم',
    viewAccount: 'حساب الصرف: ',
    rate: 'سعر الوحدة',
    settledCash: 'سداد نقدي فوري للعميل',
    settledAccount: 'تخفيض حساب العميل (إشعار دائن)',
    voucher: 'عرض سند الدفع',
    askPost:
      'هل أنت متأكد من رغبتك في اعتماد وترحيل مردود المبيعات؟ سيتم إرجاع البضاعة للمخزن وتخفيض مديونية العميل وإنشاء قيد اليومية.',
    cancelTitle: 'إلغاء مردود مبيعات',
    cancelWarning:
      'إلغاء مردود المبيعات سيقوم بعكس حركة المخزون (إخراج البضاعة) واسترجاع رصيد مديونية العميل وعكس قيد اليومية في دفتر الأستاذ.',
    paper: 'SALES_RETURN',
    file: 'SalesReturn',
    paperTitle: 'إشعار مردود مبيعات',
  },
  purchases: {
    prefix: 'pret',
    create: 'إنشاء فاتورة مردود مشتريات (إشعار مدين للمورد)',
    correct: 'تصحيح مردود مشتريات',
    intro: 'حدد فاتورة المشتريات الأصلية والكميات المراد إرجاعها للمورد وصرفها من المخزن',
    invoice: 'فاتورة المشتريات الأصلية',
    invoiceHint: 'ابحث برقم فاتورة المشتريات، اسم المورد، أو الكود...',
    noInvoice: 'يرجى تحديد فاتورة المشتريات الأصلية.',
    choose: 'يرجى اختيار فاتورة مشتريات أعلاه لعرض الأصناف القابلة للإرجاع.',
    warehouse: 'مستودع الصرف',
    reason: 'مثال: أصناف تالفة، مخالفة للمواصفات، رفض فحص الجودة...',
    onAccount: 'إشعار مدين بحساب المورد (تخفيض مستحقاته)',
    inCash: 'استرداد نقدي فوري من المورد',
    refundAccount: 'حساب الإيداع (الخزينة أو البنك)',
    refundNote:
      'سيتم إصدار سند قبض للاسترداد من المورد تلقائياً في قايمة المالية والمحاسبة وإيداع المبلغ بالحساب المختار عند الترحيل.',
    noRefundAccount: 'يرجى اختيار حساب الخزينة أو البنك لإيداع مبلغ الاسترداد النقدي الفوري.',
    sums: {
      discount: 'عكس الخصم المكتسب:',
      tax: 'عكس ضريبة المدخلات:',
      total: 'صافي المسترد من المورد:',
    },
    askCash:
      'هل أنت متأكد من رغبتك في اعتماد وترحيل مردود المشتريات؟ سيتم صرف البضاعة من المخزن وإصدار سند قبض استرداد نقدي/بنكي فوري في المالية والمحاسبة.',
    askAccount:
      'هل أنت متأكد من رغبتك في اعتماد وترحيل مردود المشتريات؟ سيتم صرف البضاعة من المخزن وتخفيض مديونية المورد وعكس القيد اليومية تلقائياً.',
    doneCash: 'تم اعتماد مردود المشتريات وإصدار سند القبض النقدي بنجاح.',
    donePosted: 'تم اعتماد وترحيل مردود المشتريات بنجاح.',
    doneDraft: 'تم حفظ مردود المشتريات كمسودة.',
    view: 'مردود مشتريات:',
    viewWarehouse: 'المستودع المصروف منه',
    viewAccount: 'حساب الإيداع: ',
    rate: 'سعر الشراء',
    settledCash: 'استرداد نقدي فوري من المورد',
    settledAccount: 'تخفيض حساب المورد (إشعار مدين)',
    voucher: 'عرض سند القبض',
    askPost:
      'هل أنت متأكد من رغبتك في اعتماد وترحيل مردود المشتريات؟ سيتم صرف البضاعة من المخزن وتخفيض مديونية المورد وإنشاء قيد اليومية.',
    cancelTitle: 'إلغاء مردود مشتريات',
    cancelWarning:
      'إلغاء مردود المشتريات سيقوم بعكس حركة المخزون (إعادة إدخال البضاعة للمخزن) واسترجاع رصيد مديونية المورد وعكس قيد اليومية في دفتر الأستاذ.',
    paper: 'PURCHASE_RETURN',
    file: 'PurchaseReturn',
    paperTitle: 'إشعار مردود مشتريات',
  },
}
