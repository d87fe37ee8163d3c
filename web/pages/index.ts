/** The page at "/", which presents the product to visitors and accepts their inquiries. */
import { AUTHORITATIVE_CONTACT_DEFAULTS } from '../../core/contact.ts'
import { i18n } from '../engines/language.ts'
import { callApi, html, showToast } from '../kit/index.ts'
import { showAlert } from './parts/alert.ts'
import { bindForm, byId, reasonOf } from './parts/forms.ts'

/** The time that the page needs to scroll to the form. */
const FOCUS_DELAY_MS = 500

const TOO_MANY =
  'تم تجاوز الحد المسموح به لإرسال الاستفسارات مؤقتاً. يرجى الانتظار قليلاً قبل المحاولة مرة أخرى.'
const NO_ANSWER = 'تعذر الاتصال بالخادم. تحقق من اتصال الشبكة ثم أعد المحاولة.'
const NOT_SENT = 'تعذر إرسال الاستفسار. يرجى التحقق من صحة البيانات والمحاولة مرة أخرى.'

type Detail = keyof typeof AUTHORITATIVE_CONTACT_DEFAULTS

/**
 * Fills in the vendor's contact details. The markup says where each of them stands and what kind of link it
 * is.
 */
function fillContacts(): void {
  for (const place of document.querySelectorAll<HTMLElement>('[data-contact]')) {
    const detail = AUTHORITATIVE_CONTACT_DEFAULTS[place.dataset.contact as Detail]
    if (place instanceof HTMLAnchorElement)
      place.href = detail.startsWith('http') ? detail : `${place.protocol}${detail}`
    if ('label' in place.dataset) continue
    place.dir = 'auto'
    place.textContent = detail
  }
}

interface Inquiry {
  fullName: string
  email: string
  phone: string
  companyName: string
  category: string
  message: string
  website_hp: string
}

async function sendInquiry(inquiry: Inquiry): Promise<void> {
  const answer = await callApi('POST', 'public/inquiries', inquiry)
  if (!answer.ok) {
    showAlert(reasonOf(answer, answer.status === 429 ? TOO_MANY : NOT_SENT))
    return
  }
  const thanks = answer.message || 'تم استلام استفسارك بنجاح وسيتواصل معك فريق QORVELIUM قريباً.'
  showAlert(html`شكراً لتواصلك يا <strong>${inquiry.fullName}</strong>. ${thanks}`, 'success')
  byId<HTMLFormElement>('website-contact-form').reset()
}

/**
 * Requests the installer before the browser saves it, because a failed download shows no reason. Only the
 * vendor's site has the installer. On the computer that runs this server the program is installed already, so
 * the link leads to the sign-in there.
 */
async function downloadInstaller({ href }: HTMLAnchorElement): Promise<void> {
  const answer = await fetch(href).catch(() => undefined)
  if (answer?.ok) {
    await answer.body?.cancel()
    location.assign(href)
  } else if (['localhost', '127.0.0.1', '[::1]'].includes(location.hostname))
    location.assign('/desktop-login')
  else showToast((await answer?.json().catch(() => null))?.message ?? NO_ANSWER, 'error')
}

function onDownloadClick(event: MouseEvent): void {
  const link = event.target instanceof Element && event.target.closest<HTMLAnchorElement>('a[download]')
  if (!link) return
  event.preventDefault()
  void downloadInstaller(link)
}

/**
 * A link within the page closes the menu in which it stands. The one to the contact form also focuses the
 * first field.
 */
function followLink({ target }: MouseEvent): void {
  const link = target instanceof Element && target.closest<HTMLAnchorElement>('a[href^="#"]')
  if (!link) return
  link.closest<HTMLElement>(':popover-open')?.hidePopover()
  if (link.hash === '#contact')
    setTimeout(() => byId('contact-form-name').focus({ preventScroll: true }), FOCUS_DELAY_MS)
}

void i18n.init()
fillContacts()
document.addEventListener('click', followLink)
document.addEventListener('click', onDownloadClick)
bindForm<Inquiry>('website-contact-form', {
  busy: 'جاري إرسال الاستفسار...',
  missing: 'يرجى استكمال جميع الحقول الإلزامية المطلوبة.',
  send: sendInquiry,
})
