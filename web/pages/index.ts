/** The page at "/": presents the product to visitors and takes their questions. */
import { AUTHORITATIVE_CONTACT_DEFAULTS } from '../../core/contact.ts'
import { i18n } from '../engines/language.ts'
import { callApi, html, showToast } from '../kit/index.ts'
import { showAlert } from './parts/alert.ts'
import { bindForm, byId, reasonOf } from './parts/forms.ts'

/** The page needs a moment to scroll to the form. */
const FOCUS_DELAY_MS = 500

const TOO_MANY =
  'تم تجاوز الحد المسموح به لإرسال الاستفسارات مؤقتاً. يرجى الانتظار قليلاً قبل المحاولة مرة أخرى.'
const NO_ANSWER = 'تعذر الاتصال بالخادم. تحقق من اتصال الشبكة ثم أعد المحاولة.'
const NOT_SENT = 'تعذر إرسال الاستفسار. يرجى التحقق من صحة البيانات والمحاولة مرة أخرى.'

type Detail = keyof typeof AUTHORITATIVE_CONTACT_DEFAULTS

/** The maker's details are kept in one place; the markup says where they stand and how each is reached. */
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
 * Asks for the installer before the browser saves it, because a failed download shows no reason. Only the maker's site has
 * the installer; on the computer that runs this server the program is installed already, so the link leads to its sign-in.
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

/** A link of the page closes the menu that it stands in; the one to the form goes on into its first field. */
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
