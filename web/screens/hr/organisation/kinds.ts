/** Everything in which the dialogs of departments and of positions differ. */
import type { HrTab } from '../changes.ts'

type Kind = 'Department' | 'Position'

export interface MasterKind {
  table: HrTab & ('departments' | 'positions')
  /** The members of `erpModules` for the actions on a record. */
  calls: { edit: `openEdit${Kind}Modal`; toggle: `toggle${Kind}Status`; remove: `delete${Kind}` }
  name: 'name' | 'title'
  firstCode: string
  texts: Record<
    | 'add'
    | 'code'
    | 'codeHint'
    | 'name'
    | 'nameHint'
    | 'description'
    | 'descriptionHint'
    | 'active'
    | 'save'
    | 'saved'
    | 'codeless'
    | 'nameless'
    | 'edit'
    | 'consent'
    | 'consentMessage'
    | 'cancelled'
    | 'missing'
    | 'updated'
    | 'one'
    | 'toggleFailed'
    | 'remove'
    | 'warning'
    | 'removePassword'
    | 'removed',
    string
  >
}

export const DEPARTMENT: MasterKind = {
  table: 'departments',
  calls: {
    edit: 'openEditDepartmentModal',
    toggle: 'toggleDepartmentStatus',
    remove: 'deleteDepartment',
  },
  name: 'name',
  firstCode: 'DEP-001',
  texts: {
    add: 'إضافة قسم إداري جديد',
    code: 'كود القسم',
    codeHint: 'يمكنك تعديل كود القسم مع الحفاظ على كافة الوظائف والموظفين المرتبطين به.',
    name: 'اسم القسم',
    nameHint: 'مثال: الإدارة المالية / المبيعات / الإنتاج',
    description: 'الوصف والمهام الرئيسية',
    descriptionHint: 'وصف موجز للمهام والمسؤوليات التي يتولاها هذا القسم...',
    active: 'القسم نشط في الهيكل التنظيمي',
    save: 'حفظ القسم',
    saved: 'تم حفظ القسم',
    codeless: 'يرجى إدخال كود القسم.',
    nameless: 'يرجى إدخال اسم القسم.',
    edit: 'تعديل بيانات القسم',
    consent: 'تأكيد تعديل بيانات القسم الإداري',
    consentMessage:
      'يتطلب تعديل بيانات القسم الإداري التحقق من كلمة مرور مدير النظام المعتمدة لحماية البيانات.',
    cancelled: 'تم إلغاء تعديل بيانات القسم.',
    missing: 'تعذر تحميل بيانات القسم',
    updated: 'تم تحديث بيانات القسم بنجاح.',
    one: 'القسم',
    toggleFailed: 'فشل تغيير حالة القسم',
    remove: 'حذف القسم الإداري',
    warning:
      'لا يمكن حذف القسم إذا كان مرتبطاً بأي موظفين أو وظائف في الهيكل التنظيمي، وذلك للحفاظ على سلامة التوزيع الإداري. يمكنك بدلاً من ذلك استخدام خيار التعطيل.',
    removePassword: 'كلمة مرور مدير النظام (مطلوبة لتأكيد حذف القسم)',
    removed: 'تم حذف القسم بنجاح.',
  },
}

export const POSITION: MasterKind = {
  table: 'positions',
  calls: {
    edit: 'openEditPositionModal',
    toggle: 'togglePositionStatus',
    remove: 'deletePosition',
  },
  name: 'title',
  firstCode: 'POS-001',
  texts: {
    add: 'إضافة وظيفة جديدة',
    code: 'كود الوظيفة',
    codeHint: 'يمكنك تعديل كود الوظيفة مع الحفاظ على القسم والموظفين المرتبطين بها.',
    name: 'المسمى الوظيفي',
    nameHint: 'مثال: محاسب عام / مهندس إنتاج / مدير مبيعات',
    description: 'الوصف والمسؤوليات الوظيفية',
    descriptionHint: 'ملخص المهام والمسؤوليات والمؤهلات المطلوبة للشاغل...',
    active: 'الوظيفة نشطة في الهيكل الوظيفي',
    save: 'حفظ الوظيفة',
    saved: 'تم حفظ الوظيفة',
    codeless: 'يرجى إدخال كود الوظيفة.',
    nameless: 'يرجى إدخال المسمى الوظيفي.',
    edit: 'تعديل بيانات الوظيفة',
    consent: 'تأكيد تعديل بيانات الوظيفة',
    consentMessage: 'يتطلب تعديل بيانات الوظيفة التحقق من كلمة مرور مدير النظام المعتمدة لحماية البيانات.',
    cancelled: 'تم إلغاء تعديل بيانات الوظيفة.',
    missing: 'تعذر تحميل بيانات الوظيفة',
    updated: 'تم تحديث بيانات الوظيفة بنجاح.',
    one: 'الوظيفة',
    toggleFailed: 'فشل تغيير حالة الوظيفة',
    remove: 'حذف الوظيفة',
    warning:
      'لا يمكن حذف الوظيفة إذا كان هناك موظفون يشغلونها حالياً، وذلك لحماية سلامة السجلات الوظيفية. يرجى استخدام التعطيل بدلاً من الحذف.',
    removePassword: 'كلمة مرور مدير النظام (مطلوبة لتأكيد حذف الوظيفة)',
    removed: 'تم حذف الوظيفة بنجاح.',
  },
}
