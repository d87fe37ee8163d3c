/** What the screen of the administrators has loaded, and its filters. */
import { normalizeArabic } from '../../../../core/text.ts'
import type { AdministratorSummary } from '../../../../src/backoffice/people/administrators.ts'
import type { CatalogueCategory } from '../../../../src/backoffice/people/catalogue.ts'
import type { AssignableCompany } from './companyChecklist.ts'

interface AdminsState {
  admins: readonly AdministratorSummary[]
  catalog: readonly CatalogueCategory[]
  companies: readonly AssignableCompany[]
  search: string
  status: string
  scope: string
}

/**
 * Kept for the life of the page. The dialog for a new administrator takes its companies and permissions from
 * here.
 */
export const _saAdminsState: AdminsState = {
  admins: [],
  catalog: [],
  companies: [],
  search: '',
  status: '',
  scope: '',
}

export function shownAdmins(): AdministratorSummary[] {
  const { admins, search, status, scope } = _saAdminsState
  const term = normalizeArabic(search)
  return admins.filter(
    (admin) =>
      [admin.name, admin.username, admin.email, admin.phone].some((text) =>
        normalizeArabic(text).includes(term),
      ) &&
      (!status || admin.status === status) &&
      (!scope || admin.company_access_scope === scope),
  )
}
