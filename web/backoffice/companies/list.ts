/** The list of companies that the administrator may access. */
import { counted } from '../../../core/counting.ts'
import type { listCompanies } from '../../../src/backoffice/companies/reading.ts'
import { badge } from '../../frame/lists/wording.ts'
import { act, failureCard, type Html, html, icon, latest, statusCard } from '../../kit/index.ts'
import {
  leaveMissingPage,
  openPage,
  pageButtons,
  refreshScreen,
  renderParts,
  saApi,
  searchBox,
} from '../frame/index.ts'
import { openCreateCompanyModal } from './create.ts'
import { openDeleteCompanyModal } from './deletion.ts'
import { companiesState } from './state.ts'
import { handleReactivateCompany, openSuspendCompanyModal } from './status.ts'

type Page = ReturnType<typeof listCompanies>
type Company = Page['companies'][number]

export async function renderCompanies(view: HTMLElement): Promise<void> {
  const isLatest = latest(view)
  const { page, search } = companiesState
  const answer = await saApi<Page>('GET', `companies?${new URLSearchParams({ page: `${page}`, search })}`)
  if (!isLatest()) return
  // Some administrators may add companies, but not see them.
  if (!answer.ok)
    return renderParts(view, screen, {
      total: html``,
      list: failureCard(answer, act('click', refreshScreen), 'خطأ في تحميل بيانات الشركات'),
    })

  const { companies, pagination } = answer.data
  if (leaveMissingPage(companiesState, pagination)) return renderCompanies(view)
  renderParts(view, screen, {
    total: html`(${pagination.total})`,
    list: html`${companies.length > 0 ? table(companies) : emptyCard()}${pages(companies.length, pagination)}`,
  })
}

const screen = (): Html => html`<div class="screen"><section class="card">
  <header class="card-header">
    <div class="card-title">
      <h2>جميع الشركات والعملاء <span data-part="total"></span></h2>
      <p class="cell-note">الإدارة المركزية الموحدة للشركات.</p>
    </div>
    ${addButton('btn-primary')}
  </header>
  <div class="toolbar">${search()}</div>
  <div data-part="list"></div>
</section></div>`

const search = searchBox({
  id: 'sa-company-search',
  placeholder: 'بحث باسم الشركة، البريد، أو الكود...',
  stored: () => companiesState.search,
  search(text) {
    Object.assign(companiesState, { search: text, page: 1 })
    return refreshScreen()
  },
})

const addButton = (look: string): Html =>
  html`<button type="button" class="btn ${look}" ${act('click', openCreateCompanyModal)}>${icon('plus')}إضافة شركة جديدة</button>`

const emptyCard = (): Html =>
  companiesState.search
    ? statusCard({ state: 'empty', title: 'لا توجد شركات مطابقة', text: 'جرب البحث باسم آخر.' })
    : statusCard({
        state: 'empty',
        title: 'لا توجد شركات مسجلة حتى الآن.',
        text: 'النظام في وضعية التشغيل النقي. ستظهر الشركات والمؤسسات هنا تلقائياً فور تسجيلها.',
        actions: addButton('btn-sm'),
      })

const table = (companies: readonly Company[]): Html => html`<div class="table-wrap"><table class="table">
  <thead><tr><th>الشركة</th><th>المستخدمون / التخزين</th><th class="table-actions">الإجراءات</th></tr></thead>
  <tbody>${companies.map(renderCompanyRow)}</tbody>
</table></div>`

const pages = (shown: number, { total, page, totalPages }: Page['pagination']): Html =>
  html`${
    totalPages > 1 &&
    html`<footer class="list-pages">
    <p class="text-soft">عرض <strong>${shown}</strong> من أصل <strong>${total}</strong> شركة (الصفحة <strong>${page}</strong> من <strong>${totalPages}</strong>)</p>
    ${pageButtons(page, totalPages, openCompaniesPage)}
  </footer>`
  }`

const openCompaniesPage = (page: number): Promise<void> => openPage(companiesState, page)

/** The buttons are the same for all administrators, because the server checks their rights. */
function renderCompanyRow(company: Company): Html {
  const { id, name, slug, country, status, user_count, storage_used_mb } = company
  return html`<tr>
    <td><strong><bdi>${name}</bdi></strong> ${status === 'DELETED' && badge('حذف لم يكتمل', 'danger')}<span class="cell-note">${slug && html`<span class="code">${slug}</span> • `}${countryName(country)}</span></td>
    <td>${counted(user_count, 'مستخدم')}<span class="cell-note"><bdi>${storage_used_mb ?? 0} MB</bdi></span></td>
    <td class="table-actions">${
      status === 'ACTIVE'
        ? html`<button type="button" class="btn btn-sm" ${act('click', openSuspendCompanyModal, id, name)}>إيقاف</button>`
        : html`<button type="button" class="btn btn-sm btn-primary" ${act('click', handleReactivateCompany, id, name)}>${icon('refresh')}${status === 'DELETED' ? 'التراجع عن الحذف' : 'تفعيل واستئناف'}</button>`
    }
      <button type="button" class="btn btn-sm btn-quiet text-danger" ${act('click', openDeleteCompanyModal, id, name)}>${icon('delete')}${status === 'DELETED' ? 'استكمال الحذف' : 'حذف الشركة وجميع بياناتها'}</button></td>
  </tr>`
}

const countryName = (country: string | null | undefined): string =>
  !country || country === 'Egypt' ? 'مصر' : country
