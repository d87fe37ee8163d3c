/** Dialogs that close and reopen a fiscal year. */
import type { FiscalYear } from '../../../src/ledger/fiscal/context.ts'
import { approvalField, callApi, confirmDialog, html, type SubmitButton } from '../../kit/index.ts'
import { addMembers } from '../../shell/modules.ts'
import { withRight } from '../../shell/session.ts'
import { yearsChanged } from './changes.ts'

interface Act {
  path: 'close' | 'reopen'
  title: string
  text: string
  password: string
  submit: SubmitButton
  done: string
}

const CLOSE: Act = {
  path: 'close',
  title: 'إغلاق السنة المالية',
  text: 'إغلاق السنة المالية سيؤدي إلى إغلاق كافة فتراتها المحاسبية ومنع الترحيل الجديد فيها. يرجى التأكد من تسوية كافة القيود وترحيل مسودات اليومية قبل الإغلاق.',
  password: 'كلمة مرور المدير للاعتماد (اختياري بحسب الصلاحيات):',
  submit: { label: 'تأكيد الإغلاق', busy: 'جاري الإغلاق...', danger: true },
  done: 'تم إغلاق السنة المالية وفتراتها بنجاح.',
}

const REOPEN: Act = {
  path: 'reopen',
  title: 'إعادة فتح السنة المالية',
  text: 'هل أنت متأكد من رغبتك في إعادة فتح السنة المالية؟ سيتيح ذلك فتح الفترات المحاسبية وترحيل قيود جديدة.',
  password: 'كلمة مرور المدير للاعتماد:',
  submit: { label: 'تأكيد إعادة الفتح', busy: 'جارٍ إعادة الفتح...' },
  done: 'تمت إعادة فتح السنة المالية وفتراتها بنجاح.',
}

/** The password is optional here, because only the server knows whether the company requires one. */
async function openDialog({ path, title, text, password, submit, done }: Act, yearId: string, name: string) {
  const changed = await confirmDialog<{ managerPassword: string }, FiscalYear>({
    title: `${title} (${name})`,
    text,
    more: approvalField({ label: password, required: false, more: html`placeholder="كلمة المرور..."` }),
    submit,
    onSubmit: ({ managerPassword }) =>
      callApi('POST', `tenant/fiscal-years/${yearId}/${path}`, { managerPassword }),
    done,
  })
  if (changed) await yearsChanged()
}

export const members = addMembers(
  withRight('accounting.journal.edit', {
    closeFiscalYearModal: (yearId: string, name: string) => openDialog(CLOSE, yearId, name),
    reopenFiscalYearModal: (yearId: string, name: string) => openDialog(REOPEN, yearId, name),
  }),
)
