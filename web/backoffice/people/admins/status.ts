/** Suspends, reactivates and deletes the account of an administrator. */
import { confirmDialog } from '../../../kit/index.ts'
import { refreshScreen, saApi } from '../../frame/index.ts'
import { pathOf } from './requests.ts'

export async function toggleAdminStatus(id: string, status: string): Promise<void> {
  const isStopped = status === 'ACTIVE'
  const [next, action, effect] = isStopped
    ? ['SUSPENDED', 'إيقاف مؤقت', 'سيتم إنهاء كافة جلسات هذا المسؤول النشطة فوراً ومنعه من تسجيل الدخول.']
    : ['ACTIVE', 'إعادة تفعيل', 'سيتمكن المسؤول من تسجيل الدخول واستخدام الصلاحيات الممنوحة له.']
  const changed = await confirmDialog({
    title: `${action} حساب المسؤول`,
    icon: isStopped ? 'pause' : 'play',
    text: `هل أنت متأكد من رغبتك في ${action} حساب هذا المسؤول؟ ${effect}`,
    submit: { label: action, busy: 'جارٍ المعالجة...', danger: isStopped },
    onSubmit: () =>
      saApi('POST', `${pathOf(id)}/status`, { status: next }, { fallback: 'فشل تحديث حالة المسؤول.' }),
    done: `تم ${action} حساب المسؤول بنجاح.`,
  })
  if (changed) await refreshScreen()
}

export async function deleteAdminAccount(id: string, name: string): Promise<void> {
  const deleted = await confirmDialog({
    title: 'حذف حساب المسؤول نهائياً',
    icon: 'delete',
    text: `تحذير نهائي: هل أنت متأكد من حذف حساب المسؤول "${name}" نهائياً؟ سيتم حذف الحساب وكافة الصلاحيات المرتبطة به وإنهاء جلساته فوراً ولا يمكن التراجع عن هذا الإجراء.`,
    submit: { label: 'حذف الحساب', busy: 'جارٍ المعالجة...', danger: true },
    onSubmit: () => saApi('DELETE', pathOf(id), undefined, { fallback: 'فشل حذف حساب المسؤول.' }),
    done: 'تم حذف حساب المسؤول بنجاح.',
  })
  if (deleted) await refreshScreen()
}
