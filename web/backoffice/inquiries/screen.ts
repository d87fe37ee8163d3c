/** The inbox with the inquiries from the public pages. */
import { INQUIRY_CATEGORIES } from '../../../core/inquiries.ts'
import type { InquiryList, InquiryStats, ListedInquiry } from '../../../src/platform/inquiries/inbox.ts'
import { badge } from '../../frame/lists/wording.ts'
import {
  type ActEvent,
  act,
  failureCard,
  type Html,
  html,
  icon,
  latest,
  render,
  selectOptions,
  statusCard,
} from '../../kit/index.ts'
import {
  figureCards,
  formatDate,
  leaveMissingPage,
  openPage,
  pageButtons,
  refreshScreen,
  renderParts,
  saApi,
  searchBox,
} from '../frame/index.ts'
import { showNewInquiries } from './badge.ts'
import { mail, phone } from './contact.ts'
import { confirmDeleteInquiry, openInquiryDetailsModal } from './details.ts'
import {
  categoryBadge,
  INQUIRY_STATUSES,
  inquiriesState,
  inquiryBadge,
  isFiltered,
  setFilters,
} from './state.ts'

const NO_STATS: Partial<InquiryStats> = {}

export async function renderInquiries(view: HTMLElement): Promise<void> {
  const isLatest = latest(view)
  const query = new URLSearchParams(
    Object.entries(inquiriesState).map(([name, value]) => [name, String(value)]),
  )
  const [counts, list] = await Promise.all([
    saApi<InquiryStats>('GET', 'inquiries/stats'),
    saApi<InquiryList>('GET', `inquiries?${query}`),
  ])
  if (!isLatest()) return
  if (counts.ok) showNewInquiries(counts.data)
  if (!list.ok)
    return render(view, failureCard(list, act('click', refreshScreen), 'حدث خطأ أثناء تحميل الاستفسارات'))

  if (leaveMissingPage(inquiriesState, list.data.pagination)) return renderInquiries(view)
  const stats = counts.ok ? counts.data : NO_STATS
  renderParts(view, screen, {
    figures: figures(stats),
    total: badge(`${list.data.pagination.total} طلب`),
    filters: filters(stats),
    list: listPart(list.data),
  })
}

const screen = (): Html => html`<div class="screen">
  <div data-part="figures"></div>
  <section class="card">
    <header class="card-header">
      <div class="card-title"><h2 class="inbox-title">صندوق رسائل واستفسارات الموقع <span data-part="total"></span></h2>
        <p class="cell-note">إدارة طلبات التواصل والعروض التقديمية والاستفسارات الفنية الواردة من العملاء</p></div>
      <button type="button" class="btn" ${act('click', refreshScreen)}>${icon('refresh')}تحديث القائمة</button>
    </header>
    <div class="toolbar">
      <div class="toolbar-box inbox-filters" data-part="filters"></div>
      ${search()}
    </div>
    <div data-part="list"></div>
  </section>
</div>`

const search = searchBox({
  id: 'sa-inquiry-search',
  placeholder: 'بحث بالاسم، البريد، الرمز الترويجي، الموضوع...',
  stored: () => inquiriesState.search,
  search(text) {
    setFilters({ search: text })
    return refreshScreen()
  },
})

function figures(stats: Partial<InquiryStats>): Html {
  const {
    totalInquiries = 0,
    newInquiries = 0,
    inProgressInquiries = 0,
    repliedInquiries = 0,
    closedInquiries = 0,
  } = stats
  const count = (number: number, look = '') => html`<span class="${look}">${String(number)}</span>`
  return figureCards([
    {
      label: 'إجمالي الاستفسارات',
      icon: 'mail',
      value: count(totalInquiries),
      note: 'كافة الرسائل المستلمة عبر الموقع',
    },
    {
      label: 'استفسارات جديدة',
      icon: 'bell',
      value: count(newInquiries, 'text-danger'),
      note: html`<span class="text-danger">بحاجة لمراجعة ورد سريع</span>`,
    },
    {
      label: 'قيد المتابعة',
      icon: 'history',
      value: count(inProgressInquiries, 'text-warning'),
      note: 'يجري التواصل والتنسيق مع العميل',
    },
    {
      label: 'تم الرد والمعالجة',
      icon: 'check',
      value: count(repliedInquiries + closedInquiries, 'text-success'),
      note: `${repliedInquiries} تم الرد • ${closedInquiries} مغلق`,
    },
  ])
}

/** The counts are those of the whole inbox, regardless of the filters. */
function filters(stats: Partial<InquiryStats>): Html {
  const { NEW, IN_PROGRESS, REPLIED, CLOSED } = INQUIRY_STATUSES
  const chips: [status: string, label: string, count: number | undefined][] = [
    ['ALL', 'الكل', stats.totalInquiries],
    ['NEW', NEW.label, stats.newInquiries],
    ['IN_PROGRESS', IN_PROGRESS.label, stats.inProgressInquiries],
    ['REPLIED', REPLIED.label, stats.repliedInquiries],
    ['CLOSED', CLOSED.label, stats.closedInquiries],
  ]
  const categories = Object.entries(INQUIRY_CATEGORIES).map(([id, { label }]) => ({ id, name: label }))
  return html`<span class="choice">${chips.map(
    ([status, label, count = 0]) =>
      html`<button type="button" class="btn ${status === 'NEW' && 'text-danger'}" aria-pressed="${String(status === inquiriesState.status)}"
        ${act('click', setInquiryStatusFilter, status)}>${label} (${String(count)})</button>`,
  )}</span>
    <select class="input" aria-label="التصنيف" ${act('change', setInquiryCategoryFilter)}>${selectOptions(
      [{ id: 'ALL', name: 'جميع التصنيفات' }, ...categories],
      { stored: inquiriesState.category },
    )}</select>`
}

function listPart({ inquiries, pagination }: InquiryList): Html {
  const { total, page, totalPages } = pagination
  return html`${inquiries.length > 0 ? table(inquiries) : emptyCard()}${
    total > 0 &&
    html`<footer class="list-pages">
      <p class="text-soft">عرض <strong>${inquiries.length}</strong> من أصل <strong>${total}</strong> استفسار (الصفحة <strong>${page}</strong> من <strong>${totalPages}</strong>)</p>
      ${pageButtons(page, totalPages, changeInquiryPage)}
    </footer>`
  }`
}

const emptyCard = (): Html =>
  isFiltered()
    ? statusCard({
        state: 'empty',
        title: 'لا توجد استفسارات مطابقة',
        text: 'لم يتم العثور على أي استفسارات تطابق معايير الفلترة المحددة. جرب إزالة الفلاتر.',
      })
    : statusCard({
        state: 'empty',
        title: 'لا توجد استفسارات واردة حتى الآن.',
        text: 'لم يتم تسجيل أي استفسارات أو طلبات تواصل من الموقع الإلكتروني حتى الآن.',
      })

const HEADINGS = [
  'التاريخ والوقت',
  'العميل / المرسل',
  'جهة الاتصال',
  'الشركة',
  'التصنيف',
  'Promo Code',
  'الموضوع والرسالة',
  'الحالة',
]

const table = (
  inquiries: readonly ListedInquiry[],
): Html => html`<div class="table-wrap"><table class="table inbox-table">
  <thead><tr>${HEADINGS.map((heading) => html`<th scope="col">${heading}</th>`)}<th scope="col" class="table-actions">إجراءات</th></tr></thead>
  <tbody>${inquiries.map(row)}</tbody>
</table></div>`

function row(inquiry: ListedInquiry): Html {
  const { id, email, phone: number, promo_code: code, subject, message, status } = inquiry
  return html`<tr data-status="${status}">
    <td>${formatDate(inquiry.created_at)}</td>
    <td><strong>${inquiry.full_name}</strong></td>
    <td class="inbox-contact">${mail(email, 'إرسال بريد إلكتروني')}<br>${number ? phone(number, 'الاتصال بالهاتف') : '-'}</td>
    <td>${inquiry.company_name || 'غير متوفر'}</td>
    <td>${categoryBadge(inquiry.category)}</td>
    <td>${code ? badge(code, 'success', 'الرمز الترويجي') : html`<em class="text-soft">غير متوفر</em>`}</td>
    <td class="inbox-subject"><strong title="${subject}">${subject}</strong><p>${message}</p></td>
    <td>${inquiryBadge(status)}</td>
    <td class="table-actions"><button type="button" class="btn btn-sm" title="عرض تفاصيل الاستفسار"
      ${act('click', openInquiryDetailsModal, id)}>${icon('view')}عرض</button>
      <button type="button" class="btn btn-sm btn-quiet text-danger" title="حذف الاستفسار" aria-label="حذف الاستفسار"
      ${act('click', confirmDeleteInquiry, id)}>${icon('delete')}</button></td>
  </tr>`
}

function setInquiryStatusFilter(status: string): Promise<void> {
  setFilters({ status })
  return refreshScreen()
}

function setInquiryCategoryFilter({ target }: ActEvent<'change'>): Promise<void> {
  setFilters({ category: (target as HTMLSelectElement).value })
  return refreshScreen()
}

const changeInquiryPage = (page: number): Promise<void> => openPage(inquiriesState, page)
