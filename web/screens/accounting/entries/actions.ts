/** Posts, reverses and deletes journal entries. */
import type { ReversedEntry } from '../../../../src/ledger/journal/posting.ts'
import {
  askToConfirm,
  callApi,
  html,
  notice,
  openForm,
  showToast,
  submitWithToast,
  textareaField,
} from '../../../kit/index.ts'
import { addMembers } from '../../../shell/modules.ts'
import { shownTab } from '../../../shell/router.ts'
import { withRight } from '../../../shell/session.ts'
import { cancellationDayField, loadProposedDay } from '../../fiscal/cancellationDay.ts'
import { type AccountingTab, accountingChanged } from '../changes.ts'
import { switchAccTab } from '../workspace.ts'
import { documentButton } from './details.ts'
import { loadEntry, passwordField } from './entry.ts'

/** An entry can be opened from any tab. After an action, the user stays on that tab. */
const currentTab = (): AccountingTab => (shownTab() ?? 'entries') as AccountingTab

export async function postJournalEntry(id: string, entryNumber: string): Promise<void> {
  const isMeant = await askToConfirm(
    `هل أنت متأكد من ترحيل القيد المحاسبي ${entryNumber}؟ سيتم تحديث أرصدة الأستاذ العام وميزان المراجعة ولا يمكن حذف القيد بعد ترحيله.`,
  )
  if (!isMeant) return
  const answer = await submitWithToast(id, `جارٍ ترحيل القيد ${entryNumber}...`, () =>
    callApi('POST', `tenant/journal-entries/${id}/post`),
  )
  if (!answer) return
  if (!answer.ok) return showToast(answer.message, 'error')
  showToast('تم ترحيل القيد المحاسبي بنجاح.', 'success')
  await accountingChanged('journal-entry-post', currentTab())
}

export async function cancelJournalEntry(id: string): Promise<void> {
  const [entry, proposed] = await Promise.all([loadEntry(id), loadProposedDay(`journal-entries/${id}`)])
  if (!entry || !proposed) return
  const isOpening = entry.reference_type === 'OPENING'
  const reversed = await openForm<{ date: string; reason: string; txPassword: string }, ReversedEntry>({
    title: 'إلغاء وعكس قيد يومية مرحل',
    icon: 'warning',
    body: html`${notice(
      'danger',
      'warning',
      html`<b>قواعد الرقابة والتدقيق المحاسبي:</b> القيود المرحلة لا يتم حذفها مباشرة للحفاظ على سلامة الدورة المستندية.
          سيقوم النظام آلياً بإنشاء <b>قيد عكسي متوازن <bdi>(REV-...)</bdi></b> يعكس المدين والدائن ويلغي أثر القيد على ميزان المراجعة والأستاذ العام.`,
    )}
      ${textareaField({
        id: 'reason',
        label: 'سبب الإلغاء والعكس',
        required: true,
        more: html`placeholder="أدخل سبب عكس القيد المحاسبي المعتمد..."`,
      })}
      ${cancellationDayField(isOpening ? { ...proposed, day: entry.date, reason: undefined } : proposed, {
        label: 'تاريخ القيد العكسي',
        hint: (date) =>
          isOpening
            ? 'تُعكس الأرصدة الافتتاحية في يومها، فلا يبقى لها أثر في الشهور التالية.'
            : `تاريخ القيد نفسه: ${date}.`,
      })}
      ${passwordField('كلمة مرور تعديل وحماية الحركات (إذا كانت مفعلة)', 'أدخل كلمة مرور تعديل الحركات إن طُلبت...', 'إذا كانت حماية الحركات مفعلة في إعدادات الشركة، يجب إدخال كلمة المرور لاعتماد العملية.')}`,
    footerActions: documentButton(entry),
    cancelLabel: 'تراجع',
    submit: { label: 'تأكيد إلغاء وعكس القيد', busy: 'جارٍ العكس...', danger: true },
    onSubmit: ({ date, reason, txPassword }) =>
      callApi('POST', `tenant/journal-entries/${id}/cancel`, {
        reason: { reason: reason.trim(), date },
        txPassword,
      }),
  })
  if (!reversed) return
  const { entry_number } = reversed.data.reversalEntry
  const next = isOpening ? '. يبدأ القيد الافتتاحي الجديد بسطور القيد الملغى لتصحيحها.' : ''
  showToast(`تم إلغاء القيد وإنشاء القيد العكسي بنجاح (${entry_number})${next}`, 'success')
  await accountingChanged('journal-entry-cancel', currentTab())
}

export async function handleDeleteDraftJournalEntry(id: string, entryNumber: string): Promise<void> {
  const deleted = await openForm<{ txPassword: string }, unknown>({
    title: 'حذف مسودة قيد اليومية',
    icon: 'delete',
    size: 'modal-sm',
    body: html`<p>هل أنت متأكد من حذف مسودة القيد <b><bdi>${entryNumber}</bdi></b> نهائياً؟</p>
      ${passwordField('كلمة مرور المدير لحماية الحركات (إذا تم تفعيل الحماية)', 'أدخل كلمة مرور حماية العمليات إن طُلبت...')}`,
    submit: { label: 'تأكيد الحذف', busy: 'جاري الحذف...', danger: true },
    onSubmit: ({ txPassword }) => callApi('DELETE', `tenant/journal-entries/${id}`, { txPassword }),
    done: 'تم حذف مسودة القيد بنجاح.',
  })
  if (deleted) await switchAccTab(currentTab())
}

export const members = addMembers(
  withRight('accounting.journal.post', { postJournalEntry }),
  withRight('accounting.journal.delete', { handleDeleteDraftJournalEntry }),
  withRight('accounting.journal.cancel', { cancelJournalEntry }),
)
