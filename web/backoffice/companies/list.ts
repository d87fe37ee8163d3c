/** The companies that an administrator reaches. */
import type { listCompanies } from '../../../src/backoffice/companies/reading.ts'
import { act, failureCard, type Html, html, icon, latest, render, statusCard } from '../../kit/index.ts'
import { refreshScreen, saApi } from '../frame/index.ts'
import { openCreateCompanyModal } from './create.ts'
import { openDeleteCompanyModal } from './deletion.ts'
import { handleReactivateCompany, openSuspendCompanyModal } from './status.ts'

type Page = ReturnType<typeof listCompanies>
type Company = Page['companies'][number]

export async function renderCompanies(view: HTMLElement): Promise<void> {
  const isLatest = latest(view)
  const answer = await saApi<Page>('GET', 'companies')
  if (!isLatest()) return
  // Whoever may not see companies has none.
  if (answer.ok || answer.status === 403) render(view, companiesCard(answer.ok ? answer.data.companies : []))
  else render(view, failureCard(answer, act('click', refreshScreen), 'خطأ في تحميل بيانات الشركات'))
}

const companiesCard = (companies: readonly Company[]): Html => html`<div class="screen"><section class="card">
  <header class="card-header">
    <div class="card-title">
      <h2>جميع الشركات والعملاء (${companies.length})</h2>
      <p class="cell-note">الإدارة المركزية الموحدة للشركات.</p>
    </div>
    ${addButton('btn-primary')}
  </header>
  ${companies.length > 0 ? table(companies) : NOBODY()}
</section></div>`

const addButton = (look: string): Html =>
  html`<button type="button" class="btn ${look}" ${act('click', openCreateCompanyModal)}>${icon('plus')}إضافة شركة جديدة</button>`

const NOBODY = (): Html =>
  statusCard({
    state: 'empty',
    title: 'لا توجد شركات مسجلة حتى الآن.',
    text: 'النظام في وضعية التشغيل النقي. ستظهر الشركات والمؤسسات هنا تلقائياً فور تسجيلها.',
    actions: addButton('btn-sm'),
  })

const table = (companies: readonly Company[]): Html => html`<div class="table-wrap"><table class="table">
  <thead><tr><th>الشركة</th><th>المستخدمون / التخزين</th><th class="table-actions">الإجراءات</th></tr></thead>
  <tbody>${companies.map(renderCompanyRow)}</tbody>
</table></div>`

/** What may be done with a company is decided by the server: the buttons are the same for everybody. */
export function renderCompanyRow(company: Company): Html {
  const { id, name, slug, country, status, user_count, storage_used_mb } = company
  return html`<tr>
    <td><strong>${name}</strong><span class="cell-note"><span class="code">${slug}</span> • ${countryName(country)}</span></td>
    <td>${user_count || 1} مستخدم<span class="cell-note"><bdi>${storage_used_mb ?? 0} MB</bdi></span></td>
    <td class="table-actions">${
      status === 'ACTIVE'
        ? html`<button type="button" class="btn btn-sm" ${act('click', openSuspendCompanyModal, id, name)}>إيقاف</button>`
        : html`<button type="button" class="btn btn-sm btn-primary" ${act('click', handleReactivateCompany, id, name)}>${icon('refresh')}تفعيل واستئناف</button>`
    }
      <button type="button" class="btn btn-sm btn-quiet text-danger" ${act('click', openDeleteCompanyModal, id, name)}>${icon('delete')}حذف الشركة وجميع بياناتها</button></td>
  </tr>`
}

const countryName = (country: string | null | undefined): string =>
  !country || country === 'Egypt' ? 'مصر' : country
