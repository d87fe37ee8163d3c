/** Dialog that submits a sales invoice to the tax authority, and shows the state of its last submission. */
import {
  differenceSinceRestore,
  isBinding,
  MAY_BE_FILED,
  MAY_HAVE_ARRIVED,
} from '../../../core/einvoicing.ts'
import type { EtaDocument } from '../../../src/einvoice/document.ts'
import type { RefreshResult } from '../../../src/einvoice/documentStatus.ts'
import type { EtaSubmission } from '../../../src/einvoice/submissions.ts'
import { formatMoneySuffix, formatMovementDateTime, getConfiguredTimezone } from '../../engines/index.ts'
import { badge, type Tone } from '../../frame/index.ts'
import {
  act,
  callApi,
  callMember,
  field,
  type Html,
  html,
  icon,
  loadRows,
  notice,
  offerOnRefusal,
  openForm,
  selectField,
  selectOptions,
  showToast,
  textareaField,
} from '../../kit/index.ts'
import { addMembers } from '../../shell/modules.ts'
import { currentScreen } from '../../shell/routes.ts'
import { hasPermission, withRight } from '../../shell/session.ts'
import { ensureEgypt } from './egypt.ts'

interface Prepared {
  document: EtaDocument
  settings: { environment: string }
  /** Whether the invoice may have reached the authority without a confirmation. */
  mayBeFiled: boolean
}

interface Order {
  kind: string
  scheduledAt: string
  /** Whether the user confirms that the invoice is missing on the authority's portal. */
  wasMissing: boolean
}

/** Messages from the authority are longer than others and stay visible for longer. */
const LONG_MESSAGE_MS = 9000

async function openEtaSubmitModal(invoiceId: string): Promise<void> {
  if (!ensureEgypt()) return
  const path = `tenant/sales-invoices/${invoiceId}`
  const [prepared, history] = await Promise.all([
    callApi<Prepared>('GET', `${path}/eta-prepare`),
    loadRows<EtaSubmission>(`sales-invoices/${invoiceId}/eta-history`),
  ])
  if (!prepared.ok)
    return showToast(prepared.message || 'تعذر تجهيز الفاتورة لمنظومة الضرائب المصرية.', 'error')
  const latest = history.find((submission) => isBinding(submission, prepared.data.settings.environment))

  let dialog: HTMLFormElement | undefined
  const sent = await openForm<Order, unknown>({
    title: 'إرسال الفاتورة لمنظومة الضرائب المصرية (ETA e-Invoicing)',
    icon: 'export',
    size: 'modal-lg',
    body: html`${headNote(prepared.data)}${summary(prepared.data.document)}
      ${latest && latestPanel(latest, invoiceId)}${orderFields()}
      ${missingConfirmation(prepared.data.mayBeFiled)}`,
    submit: { label: 'تأكيد الإرسال للضرائب', busy: 'جاري الإرسال والمعالجة...' },
    onOpen: (form) => {
      dialog = form
      toggleTimeField(form)
    },
    onSubmit: async ({ kind, scheduledAt, wasMissing }) => {
      if (kind === 'SCHEDULE') return callApi('POST', `${path}/eta-schedule`, { scheduledAt, wasMissing })
      const answer = await callApi('POST', `${path}/eta-submit`, { wasMissing })
      // Submitting again could file the invoice twice, so the user has to check the portal first.
      if (!answer.ok && answer.message.includes(MAY_HAVE_ARRIVED)) requireConfirmation(dialog)
      return answer
    },
  })
  if (!sent) return
  showToast(sent.message || 'تمت العملية بنجاح.', 'success', LONG_MESSAGE_MS)
  if (currentScreen()?.route === 'sales') await callMember('switchSalesTab', 'invoices')
}

function headNote({ document, settings }: Prepared): Html {
  const environment = settings.environment === 'prod' ? 'Production Live' : 'Pre-Production Sandbox'
  return notice(
    'info',
    'info',
    html`سيتم إرسال الفاتورة رقم: <b><bdi>${document.internalID}</bdi></b>
      بالهيكل الرسمي <bdi>(Document Type 'I' v${document.documentTypeVersion || '1.0'})</bdi>
      إلى خادم مصلحة الضرائب المصرية (<bdi>${environment}</bdi>).`,
  )
}

/** How lines without tax are declared, and why. */
const UNTAXED: Readonly<Record<string, [kind: string, reason: string]>> = {
  V001: ['صادرات', 'لأن العميل ضمن «عملاء خارجيون»'],
  V003: ['معفاة', 'إن كان العميل خارج مصر، فاختر في بطاقته «عملاء خارجيون» قبل الإرسال'],
}

function summary({ issuer, receiver, taxTotals, ...total }: EtaDocument): Html {
  const money = (amount: number) => formatMoneySuffix(amount, 'EGP', null, false)
  const cell = (label: string, value: string | number, more?: Html) =>
    html`<div><dt>${label}</dt><dd><b><bdi>${value}</bdi></b> ${more}</dd></div>`
  const untaxed = total.invoiceLines.map(({ taxableItems }) => UNTAXED[taxableItems[0].subType]).find(Boolean)
  return html`<dl class="facts eta-summary">
    ${cell('المصدر (الشركة):', issuer.name, html`(ضريبي: <bdi>${issuer.id}</bdi>)`)}
    ${cell('المستلم:', receiver.name, html`(نوع: ${receiver.type})`)}
    ${cell('إجمالي المبيعات (EGP):', money(total.totalSalesAmount))}
    ${cell('ضريبة القيمة المضافة:', money(taxTotals[0]?.amount ?? 0))}
    <div><dt>الإجمالي النهائي (EGP):</dt><dd class="text-success"><b><bdi>${money(total.totalAmount)}</bdi></b></dd></div>
    ${cell('عدد البنود:', total.invoiceLines.length)}
    ${untaxed && cell('البنود بلا ضريبة:', untaxed[0], html`<small class="text-soft">(${untaxed[1]})</small>`)}
  </dl>`
}

const TONES: Partial<Record<EtaSubmission['status'], Tone>> = {
  VALID: 'success',
  SUBMITTED: 'info',
  QUEUED: 'warning',
  INVALID: 'danger',
  REJECTED: 'danger',
}

function latestPanel(submission: EtaSubmission, invoiceId: string): Html {
  const { id, status, document_uuid: uuid, public_url: link, validation_errors: errors } = submission
  const difference = differenceSinceRestore(submission)
  const isWaiting = status === 'QUEUED'
  const isCancellable = ['VALID', 'SUBMITTED'].includes(status) && hasPermission('sales.invoice.cancel')
  return html`<section class="card eta-latest">
    <div class="invoice-marks">
      <span>آخر حالة لدى مصلحة الضرائب:</span> <b>${badge(status, TONES[status] ?? 'quiet')}</b>
      ${uuid && html`<bdi class="text-soft">(UUID: ${uuid.slice(0, 12)}...)</bdi>`}
      ${isWaiting && html`<bdi class="text-soft">${formatMovementDateTime(submission.scheduled_at)}</bdi>`}
    </div>
    <div class="invoice-marks">
      ${uuid && html`<button type="button" class="btn btn-sm" ${act('click', refreshStatus, id, invoiceId)}>${icon('refresh')}تحديث الحالة</button>`}
      ${link && html`<a class="btn btn-sm" href="${link}" target="_blank" rel="noopener noreferrer">${icon('view')}رابط الفاتورة بالضرائب</a>`}
      ${uuid && isCancellable && html`<button type="button" class="btn btn-sm btn-quiet text-danger" ${act('click', cancelDocument, id, invoiceId)}>${icon('close')}إلغاء بالضرائب</button>`}
      ${isWaiting && html`<button type="button" class="btn btn-sm btn-quiet text-danger" ${act('click', unschedule, id, invoiceId)}>${icon('close')}إلغاء الجدولة</button>`}
    </div>
    ${difference && html`<div>${notice('warning', 'warning', html`${difference}`)}</div>`}
    ${errors && errorsBox(errors)}
  </section>`
}

/**
 * Errors of this system are a single sentence. Those of the authority are objects, shown with one member per
 * line.
 */
function errorsBox(text: string): Html {
  const errors = JSON.parse(text)
  if (typeof errors?.error === 'string')
    return html`<div>${notice('danger', 'warning', html`${errors.error}`)}</div>`
  return html`<pre class="eta-errors">${JSON.stringify(errors, null, 2)}</pre>`
}

const orderFields = (): Html => html`<div class="form-grid">
  ${selectField({
    id: 'kind',
    label: 'نوع الإرسال',
    options: selectOptions(
      [
        { id: 'IMMEDIATE', name: 'إرسال فوري ومباشر الآن (Immediate Submission)' },
        { id: 'SCHEDULE', name: 'جدولة في طابور الإرسال التلقائي (Scheduled)' },
      ],
      { stored: 'IMMEDIATE' },
    ),
  })}
  ${field(
    { id: 'scheduledAt', label: 'موعد الإرسال المجدول' },
    html`<input type="datetime-local" class="input" id="scheduledAt" name="scheduledAt" value="${inAnHour()}">`,
  )}
</div>`

const MISSING_ON_PORTAL = 'راجعت بوابة مصلحة الضرائب، والفاتورة غير موجودة فيها'

/** Correcting or voiding an invoice that may be filed requires the same confirmation. */
offerOnRefusal(MAY_BE_FILED, ({ remedy }) => ({
  label: MISSING_ON_PORTAL,
  add: async () => {
    const { invoiceId } = remedy as { invoiceId: string }
    const { ok, message } = await callApi('POST', `tenant/sales-invoices/${invoiceId}/eta-missing`)
    if (!ok) showToast(message, 'error')
    return ok
  },
}))

/**
 * Checkbox that confirms that the invoice is missing on the portal. Required if the invoice may have arrived
 * there.
 */
const missingConfirmation = (
  isAsked: boolean,
): Html => html`<label class="check" data-repetition ${!isAsked && html`hidden`}
  ><input type="checkbox" name="wasMissing" ${isAsked && html`required`}>${MISSING_ON_PORTAL}: أرسلها مرة أخرى.</label>`

function requireConfirmation(form: HTMLFormElement | undefined): void {
  const question = form?.querySelector<HTMLElement>('[data-repetition]')
  const answer = question?.querySelector('input')
  if (!question || !answer) return
  question.hidden = false
  answer.required = true
  answer.checked = false
}

/** An hour from now in the company's time zone, in the format of the field. */
function inAnHour(): string {
  const clock = new Intl.DateTimeFormat('sv-SE', {
    dateStyle: 'short',
    timeStyle: 'short',
    timeZone: getConfiguredTimezone(),
  })
  return clock.format(Date.now() + 3_600_000).replace(' ', 'T')
}

/** Shows the time field only for scheduled submissions. */
function toggleTimeField(form: HTMLFormElement): void {
  const kind = form.elements.namedItem('kind') as HTMLSelectElement
  const time = form.elements.namedItem('scheduledAt') as HTMLInputElement
  const follow = () => {
    const isLater = kind.value === 'SCHEDULE'
    time.disabled = !isLater
    time.closest<HTMLElement>('.field')?.toggleAttribute('hidden', !isLater)
  }
  kind.addEventListener('change', follow)
  follow()
}

async function refreshStatus(submissionId: string, invoiceId: string): Promise<void> {
  const answer = await callApi<RefreshResult>('POST', `tenant/eta/submissions/${submissionId}/refresh`)
  if (!answer.ok) return showToast(answer.message || 'تعذر تحديث حالة الفاتورة', 'error')
  const { message, data } = answer
  showToast(message || 'تم تحديث الحالة من مصلحة الضرائب.', data.status === 'VALID' ? 'success' : 'info')
  if (invoiceId) await openEtaSubmitModal(invoiceId)
}

async function unschedule(submissionId: string, invoiceId: string): Promise<void> {
  const { ok, message } = await callApi('POST', `tenant/eta/submissions/${submissionId}/unschedule`)
  showToast(message, ok ? 'success' : 'error')
  if (ok) await openEtaSubmitModal(invoiceId)
}

/** Returns to the submission dialog afterwards, even if the user did not cancel the document. */
async function cancelDocument(submissionId: string, invoiceId: string): Promise<void> {
  const cancelled = await openForm<{ reason: string }, unknown>({
    title: 'إلغاء بالضرائب',
    icon: 'warning',
    size: 'modal-sm',
    body: textareaField({
      id: 'reason',
      label: 'أدخل سبب إلغاء الفاتورة في مصلحة الضرائب المصرية:',
      value: 'إلغاء بناءً على طلب العميل / خطأ بيانات',
    }),
    cancelLabel: 'تراجع',
    submit: { label: 'إلغاء بالضرائب', busy: 'جاري الإلغاء...', danger: true },
    onSubmit: (fields) => callApi('POST', `tenant/eta/submissions/${submissionId}/cancel-eta`, fields),
  })
  if (cancelled) showToast(cancelled.message || 'تم إلغاء الفاتورة في مصلحة الضرائب.', 'success')
  if (invoiceId) await openEtaSubmitModal(invoiceId)
}

export const members = addMembers(
  withRight('sales.invoice.post', { openEtaSubmitModal, refreshEtaSubmissionStatus: refreshStatus }),
  withRight('sales.invoice.cancel', { cancelEtaDocument: cancelDocument }),
)
