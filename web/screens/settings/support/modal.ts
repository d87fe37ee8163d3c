/** The dialog with the support contact and the technical data of this installation. */
import { AUTHORITATIVE_CONTACT_DEFAULTS as DEFAULTS } from '../../../../core/contact.ts'
import { badge } from '../../../frame/index.ts'
import {
  type Answer,
  accepted,
  act,
  callApi,
  cancelButton,
  copyText,
  fact,
  type Html,
  html,
  icon,
  loadingCard,
  modalHeader,
  openModal,
  render,
  showToast,
} from '../../../kit/index.ts'
import { addMembers, erpModules } from '../../../shell/modules.ts'
import { isAdmin } from '../../../shell/session.ts'
import { formatSupportPhone, mailLink, phoneLink } from './contact.ts'
import { type Contact, type Diagnostics, generateDiagnosticReport, systemFacts } from './report.ts'

declare module '../../../kit/act.ts' {
  interface ErpModules {
    /** The data that the support dialog has loaded last, for the report. */
    _currentSupportContact?: Contact
    _currentSupportDiagnostics?: Diagnostics
  }
}

export async function openTechnicalSupportModal(): Promise<void> {
  openModal(
    html`${modalHeader({
      title: 'الدعم الفني ومعلومات المنظومة',
      icon: 'phone',
      note: 'بيانات التواصل المعتمدة وقنوات المساعدة لشركة VUVIDAZUR AZE',
    })}<div class="modal-body" id="support-content">${loadingCard('جاري استرجاع بيانات الدعم الفني وتشخيص النظام...')}</div>`,
  )
  const content = document.getElementById('support-content') as HTMLElement
  const [contact, diagnostics] = await Promise.all([
    callApi<Contact>('GET', 'tenant/contact-settings'),
    isAdmin() ? callApi<Diagnostics>('GET', 'tenant/support/diagnostics') : accepted<Diagnostics>({}),
  ])
  if (!content.isConnected) return
  const unanswered = [contact, diagnostics].find(hasNoAnswer)
  if (unanswered && !unanswered.ok)
    return render(
      content,
      html`<p class="form-error" role="alert">فشل تحميل بيانات الدعم الفني: ${unanswered.message}</p>`,
    )
  const known = { contact: dataOf(contact), diagnostics: dataOf(diagnostics) }
  erpModules._currentSupportContact = known.contact
  erpModules._currentSupportDiagnostics = known.diagnostics
  render(content, html`${contactCard(known.contact)}${systemCard(known.diagnostics)}`)
  content.insertAdjacentHTML('afterend', BUTTONS.toString())
}

/** A refused request leaves its part empty, so that every user sees whom to call. */
const dataOf = <T extends object>(answer: Answer<T>): Partial<T> => (answer.ok && answer.data) || {}

const hasNoAnswer = (answer: Answer<unknown>): boolean =>
  !answer.ok && (answer.code === 'NO_ANSWER' || answer.code === 'NO_JSON')

const contactCard = ({ companyName, location, phone, supportPhone, email, supportHours }: Contact): Html =>
  html`<section><h3 class="support-title">${icon('company')}بيانات الشركة والتواصل الرسمي</h3><dl class="facts">
    ${fact('الشركة:', companyName || DEFAULTS.companyName)}
    ${fact('الموقع الجغرافي:', location || DEFAULTS.location)}
    ${fact('الهاتف المباشر:', phoneLink(phone || DEFAULTS.phone))}
    ${fact('هاتف الدعم الفني:', phoneLink(supportPhone))}
    ${fact('البريد الإلكتروني:', mailLink(email || DEFAULTS.email))}
    ${fact('ساعات الخدمة:', badge(supportHours || DEFAULTS.supportHours, 'info'))}
  </dl></section>`

function systemCard(diagnostics: Diagnostics): Html {
  const { version, health, engine, storage, port } = systemFacts(diagnostics)
  const { platform = 'Windows', arch = 'x64' } = diagnostics.environment ?? {}
  return html`<section><h3 class="support-title">${icon('computer')}ملخص التشخيص الفني للنظام (System Diagnostics)
      ${badge(`${platform} ${arch}`)}</h3><dl class="facts">
    ${fact('إصدار البرنامج:', version)}
    ${fact('سلامة قاعدة البيانات:', html`<span class="text-${health.tone}">● ${health.word}</span>`)}
    ${fact('محرك قاعدة البيانات:', html`<bdi>${engine}</bdi>`)}
    ${fact('نموذج التخزين:', storage)}
    ${fact('المنفذ المحلي:', port)}
  </dl></section>`
}

async function copyDiagnosticsToClipboard(): Promise<void> {
  try {
    const report = generateDiagnosticReport(
      erpModules._currentSupportDiagnostics,
      erpModules._currentSupportContact,
    )
    if (await copyText(report)) showToast('تم نسخ تقرير التشخيص للحافظة بنجاح.', 'success')
    else showToast('تعذر نسخ تقرير التشخيص للحافظة.', 'error')
  } catch (error) {
    console.error('Diagnostic copy error:', error)
    const reason = (error instanceof Error && error.message) || 'خطأ غير معروف'
    showToast(`تعذر نسخ تقرير التشخيص للحافظة: ${reason}`, 'error')
  }
}

const BUTTONS = html`<footer class="modal-footer">${cancelButton('إغلاق النافذة')}
  <button type="button" class="btn btn-primary" ${act('click', copyDiagnosticsToClipboard)}>${icon('copy')}نسخ تقرير التشخيص للحافظة</button></footer>`

export const members = addMembers({
  openTechnicalSupportModal,
  generateDiagnosticReport,
  copyDiagnosticsToClipboard,
  formatSupportPhone,
})
