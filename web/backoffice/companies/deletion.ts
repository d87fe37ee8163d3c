/** Deletes a company for good: shows a preview, asks for the company's name and reports the result. */
import type { deleteCompany } from '../../../src/backoffice/companies/deletion/deletion.ts'
import type { getCompanyDeletionPreview } from '../../../src/backoffice/companies/deletion/preview.ts'
import { type Answer, enableWhen, loadInDialog, openForm, refused } from '../../kit/index.ts'
import { refreshScreen, saApi, type Wording } from '../frame/index.ts'
import { deletionForm } from './deletionForm.ts'
import { showDeletionResultsModal } from './deletionResults.ts'

export type Preview = ReturnType<typeof getCompanyDeletionPreview>
/** The answer has fewer fields if the company was already deleted. */
export type Deletion = Partial<Extract<Awaited<ReturnType<typeof deleteCompany>>, { backupFile: unknown }>>

/** Older servers have the preview under other names. */
const PREVIEWS = ['deletion-preview', 'check-deletion', 'preflight']

const NOT_ALLOWED = 'صلاحيات غير كافية: ليس لديك صلاحية حذف الشركات في لوحة المشرف العام.'

const refusals = (companyId: string, signInAgain: string): Wording['texts'] => {
  const notFound = `الشركة غير موجودة أو تم حذفها مسبقاً (معرف: ${companyId}).`
  return {
    401: signInAgain,
    UNAUTHORIZED_SESSION: signInAgain,
    403: NOT_ALLOWED,
    INSUFFICIENT_PERMISSIONS: NOT_ALLOWED,
    404: notFound,
    COMPANY_NOT_FOUND: notFound,
    NO_JSON: 'استجابة غير صالحة من خادم المنصة المركزي.',
  }
}

export async function openDeleteCompanyModal(companyId: string, companyName: string): Promise<void> {
  const preview = await loadInDialog(
    {
      heading: { title: `حذف الشركة وجميع بياناتها — ${companyName}`, icon: 'delete' },
      size: 'modal-lg',
      wait: 'جاري تحليل سجلات الشركة والأجهزة المرتبطة بها...',
      failed: 'خطأ في تجهيز فحص حذف الشركة',
    },
    askPreview(companyId),
  )
  if (preview) await confirmDeletion(companyId, preview)
}

async function askPreview(companyId: string): Promise<Answer<Preview>> {
  const texts = {
    ...refusals(
      companyId,
      'انتهت جلسة تسجيل الدخول. يرجى تسجيل الدخول مجدداً إلى لوحة المشرف العام للمتابعة.',
    ),
    ENDPOINT_NOT_REGISTERED:
      'نقطة نهاية فحص الحذف غير مسجلة على الخادم الحالي. يرجى التحقق من تشغيل أحدث إصدار من الخادم.',
    NO_ANSWER:
      'تعذر الاتصال بخادم المنصة المركزي. يرجى التأكد من تشغيل الخادم واتصال الشبكة وإعادة المحاولة.',
  }
  let answer: Answer<Preview> = refused('')
  for (const name of PREVIEWS) {
    const path = `companies/${encodeURIComponent(companyId)}/${name}`
    answer = await saApi<Preview>('GET', path, undefined, {
      texts,
      fallback: 'تعذر استرجاع بيانات فحص الشركة',
    })
    if (answer.ok || answer.status !== 404) break
  }
  return answer
}

interface Confirmation {
  confirmedCompanyName: string
  explicitConfirmation: boolean
  wipeLocalData: boolean
}

async function confirmDeletion(companyId: string, preview: Preview): Promise<void> {
  const { name } = preview.company
  const isConfirmed = ({ confirmedCompanyName, explicitConfirmation }: Confirmation) =>
    confirmedCompanyName.trim() === name.trim() && explicitConfirmation

  const deleted = await openForm<Confirmation, Deletion>({
    title: 'تأكيد الحذف الشامل والنهائي للشركة',
    icon: 'warning',
    size: 'modal-lg',
    body: deletionForm(preview),
    submit: {
      label: 'حذف الشركة نهائياً',
      busy: 'جاري تنفيذ الحذف الشامل وحفظ النسخة الاحتياطية...',
      danger: true,
    },
    cancelLabel: 'إلغاء الأمر',
    onOpen: (form) => enableWhen(form, isConfirmed),
    async onSubmit(confirmation) {
      if (!isConfirmed(confirmation)) return refused('يرجى كتابة اسم الشركة بشكل صحيح وتأكيد الإقرار.')
      const answer = await sendDeletion(companyId, {
        ...confirmation,
        confirmedCompanyName: confirmation.confirmedCompanyName.trim(),
      })
      if (answer.ok) return answer
      // An incomplete deletion locks the company, which the list must show.
      void refreshScreen()
      return { ...answer, message: `تعذر استكمال حذف الشركة: ${answer.message}` }
    },
  })
  if (!deleted) return
  await showDeletionResultsModal(name, deleted.data)
  await refreshScreen()
}

async function sendDeletion(companyId: string, confirmation: Confirmation): Promise<Answer<Deletion>> {
  const path = `companies/${encodeURIComponent(companyId)}`
  const wording = {
    texts: refusals(companyId, 'انتهت جلسة تسجيل الدخول. يرجى تسجيل الدخول مجدداً كمسؤول عام.'),
    fallback: 'فشلت عملية حذف الشركة',
  }
  const answer = await saApi<Deletion>('DELETE', path, confirmation, wording)
  // Older servers and some proxies do not accept the DELETE method.
  return !answer.ok && [404, 405].includes(answer.status)
    ? saApi<Deletion>('POST', `${path}/delete`, confirmation, wording)
    : answer
}
