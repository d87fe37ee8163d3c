import type { CustomerInquiry } from '../../../src/platform/inquiries/inbox.ts'
import { badge } from '../../frame/lists/wording.ts'
import {
  type ActEvent,
  act,
  askToConfirm,
  confirmDialog,
  fact,
  type Html,
  html,
  icon,
  loadInDialog,
  openForm,
  selectField,
  selectOptions,
  showToast,
  submitDialog,
  textareaField,
} from '../../kit/index.ts'
import { copyToClipboard, formatDate, refreshScreen, saApi } from '../frame/index.ts'
import { mail, mailLink, phone } from './contact.ts'
import { categoryBadge, INQUIRY_STATUSES, inquiryBadge } from './state.ts'

interface Handling {
  status: string
  admin_notes: string
}

const pathOf = (id: string): string => `inquiries/${encodeURIComponent(id)}`

const TITLE = 'تفاصيل استفسار العميل'

/** Shows one inquiry, with a form for its status and the notes on it. */
export async function openInquiryDetailsModal(id: string): Promise<void> {
  const inquiry = await loadInDialog(
    {
      heading: { title: TITLE, icon: 'mail' },
      size: 'modal-xl',
      wait: 'جاري تحميل تفاصيل الاستفسار...',
      failed: 'تعذر تحميل بيانات الاستفسار.',
    },
    saApi<CustomerInquiry>('GET', pathOf(id)),
  )
  if (inquiry) await openHandling(inquiry)
}

async function openHandling(inquiry: CustomerInquiry): Promise<void> {
  const { id, created_at } = inquiry
  const saved = await openForm<Handling, CustomerInquiry>({
    title: TITLE,
    icon: 'mail',
    note: `تاريخ ووقت الاستلام: ${formatDate(created_at)} • \u200e#${id}`,
    size: 'modal-xl',
    body: html`${sender(inquiry)}${messageSection(inquiry)}${handling(inquiry)}`,
    footerActions: html`${answerButton(inquiry)}<button type="button" class="btn text-danger" ${act('click', deleteOpened, id)}>${icon('delete')}حذف الاستفسار</button>`,
    submit: { label: 'حفظ التعديلات', busy: 'جاري الحفظ...' },
    cancelLabel: 'إغلاق',
    onSubmit: (fields) =>
      saApi(
        'PUT',
        `${pathOf(id)}/status`,
        { ...fields, admin_notes: fields.admin_notes.trim() },
        {
          fallback: 'فشل تحديث حالة الاستفسار.',
        },
      ),
    done: 'تم تحديث حالة الاستفسار بنجاح.',
  })
  if (saved) await refreshScreen()
}

const UNKNOWN = html`<em class="text-soft">غير متوفر</em>`

function sender(inquiry: CustomerInquiry): Html {
  const { email, phone: number, promo_code: code } = inquiry
  return html`<section>
    <header class="inquiry-head"><h3 class="signed">${icon('user')}بيانات العميل وجهة الاتصال</h3>
      <span>${categoryBadge(inquiry.category)} ${inquiryBadge(inquiry.status)}</span></header>
    <dl class="facts">
      ${fact('الاسم الكامل:', html`<strong>${inquiry.full_name || 'غير متوفر'}</strong>`)}
      ${fact(
        'البريد الإلكتروني للعمل:',
        email
          ? html`${mail(email, 'إرسال بريد')} ${copyButton('نسخ البريد', email, 'تم نسخ البريد الإلكتروني')}`
          : UNKNOWN,
      )}
      ${fact(
        'رقم الهاتف / الجوال:',
        number
          ? html`${phone(number)} ${copyButton('نسخ رقم الهاتف', number, 'تم نسخ رقم الهاتف')}`
          : UNKNOWN,
      )}
      ${fact('اسم الشركة / المنشأة:', html`<strong>${inquiry.company_name || 'غير متوفر'}</strong>`)}
      ${fact('الرمز الترويجي (Promo Code):', code ? badge(code, 'success') : UNKNOWN)}
      ${fact('تاريخ ووقت الاستلام:', formatDate(inquiry.created_at))}
    </dl>
  </section>`
}

const copyButton = (title: string, text: string, done: string): Html =>
  html`<button type="button" class="btn btn-sm btn-quiet" title="${title}" ${act('click', copy, text, done)}>${icon('copy')}نسخ</button>`

const copy = (text: string, done: string): Promise<void> => copyToClipboard(text, done)

const messageSection = ({ subject, message }: CustomerInquiry): Html => html`<section>
  <p class="field-label">موضوع الاستفسار:</p><p><strong>${subject || 'غير متوفر'}</strong></p>
  <p class="field-label">نص رسالة العميل الكاملة:</p>
  <p class="inquiry-message" dir="rtl" tabindex="0">${message || 'لا توجد تفاصيل إضافية في نص الرسالة.'}</p>
</section>`

function handling({ status, admin_notes, ip_address, updated_at, updated_by }: CustomerInquiry): Html {
  const known = status in INQUIRY_STATUSES ? status : 'NEW'
  const choices = Object.entries(INQUIRY_STATUSES).map(([id, { choice }]) => ({ id, name: choice }))
  return html`<section class="settings-form">
    <h3 class="signed">${icon('settings')}تحديث الحالة والملاحظات الإدارية</h3>
    <div class="form-grid">
      ${selectField({
        id: 'status',
        label: 'حالة الاستفسار الحالية:',
        options: selectOptions(choices, { stored: known }),
      })}
      ${textareaField({
        id: 'admin_notes',
        label: 'ملاحظات الإدارة الداخلية:',
        value: admin_notes,
        hint: 'هذه الملاحظات خاصة بمسؤولي النظام الداخليين فقط ولا تظهر للمستخدم أو العميل.',
        more: html`placeholder="سجل ملاحظات المتابعة، ملخص الرد عبر البريد/الهاتف، أو التوجيهات الخاصة بهذا العميل..."`,
      })}
    </div>
    <p class="text-soft">عنوان IP: <bdi>${ip_address || 'غير متوفر'}</bdi>${
      updated_at &&
      html` • آخر تحديث: ${formatDate(updated_at)}${updated_by && html` (<bdi>${updated_by}</bdi>)`}`
    }</p>
  </section>`
}

const answerButton = ({ email, subject }: CustomerInquiry): Html =>
  html`${email && html`<a class="btn" href="${mailLink(email, `Re: ${subject || 'Inquiry'}`)}">${icon('mail')}فتح في برنامج البريد</a>`}`

const QUESTION = 'هل أنت متأكد من حذف هذا الاستفسار؟ لا يمكن التراجع عن هذه العملية.'
const BUSY = 'جاري حذف الاستفسار...'

const sendDeletion = (id: string) =>
  saApi('DELETE', pathOf(id), undefined, { fallback: 'فشل حذف الاستفسار.' })

/** The dialog stays open, with notes that are not saved yet, until the inquiry is deleted. */
async function deleteOpened(id: string, { currentTarget }: ActEvent<'click'>): Promise<void> {
  if (!(await askToConfirm(QUESTION))) return
  const deleted = await submitDialog(currentTarget as HTMLButtonElement, BUSY, () => sendDeletion(id))
  if (deleted) await showDeleted(deleted.message)
}

export async function confirmDeleteInquiry(id: string): Promise<void> {
  const deleted = await confirmDialog<object, unknown>({
    title: 'حذف الاستفسار',
    icon: 'delete',
    text: QUESTION,
    submit: { label: 'حذف الاستفسار', busy: BUSY, danger: true },
    onSubmit: () => sendDeletion(id),
  })
  if (deleted) await showDeleted(deleted.message)
}

async function showDeleted(message: string): Promise<void> {
  showToast(message || 'تم حذف الاستفسار بنجاح.', 'success')
  await refreshScreen()
}
