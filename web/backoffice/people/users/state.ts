/** What the screen of the platform's users has loaded, and its filters. */
import { normalizeArabic } from '../../../../core/text.ts'
import type { CompanyRecord } from '../../../../src/backoffice/companies/reading.ts'
import type { PlatformUserRow } from '../../../../src/backoffice/people/directory.ts'

export type Company = Pick<CompanyRecord, 'id' | 'name' | 'slug' | 'status' | 'email' | 'phone' | 'currency'>

/** An empty text stands for no filter. */
export interface Filters {
  search: string
  /** A company's id, or `UNASSIGNED`. */
  companyFilter: string
  roleFilter: string
  /** `ACTIVE`, or any other text for all other statuses together. */
  statusFilter: string
}

interface UsersState extends Filters {
  users: readonly PlatformUserRow[]
  companies: readonly Company[]
  /** The groups that are closed, by company id or `PLATFORM_GROUP`. */
  collapsedGroups: Set<string>
}

export const UNASSIGNED = '__unassigned__'
export const PLATFORM_GROUP = '__platform__'

const NO_FILTERS: Filters = { search: '', companyFilter: '', roleFilter: '', statusFilter: '' }

/** Kept for the life of the page, so that the filters stay while the administrator visits other screens. */
export const _saUsersState: UsersState = {
  users: [],
  companies: [],
  ...NO_FILTERS,
  collapsedGroups: new Set(),
}

export const dropFilters = (): UsersState => Object.assign(_saUsersState, NO_FILTERS)

export const isFiltered = (): boolean =>
  Object.keys(NO_FILTERS).some((name) => _saUsersState[name as keyof Filters])

export const isActive = ({ status }: Pick<PlatformUserRow, 'status'>): boolean => status === 'ACTIVE'

export const isPlatformAccount = ({ is_super_admin, company_id }: PlatformUserRow): boolean =>
  Boolean(is_super_admin) || !company_id

/** In the order in which the users were loaded. */
export function getFilteredUsers(): PlatformUserRow[] {
  const { users, companyFilter, roleFilter, statusFilter } = _saUsersState
  const term = searchTerm()
  return users.filter(
    (user) =>
      matches(term, user.name, user.email, user.username, user.company_name) &&
      (!companyFilter || (user.company_id || UNASSIGNED) === companyFilter) &&
      (!roleFilter || user.role_name === roleFilter) &&
      (!statusFilter || isActive(user) === (statusFilter === 'ACTIVE')),
  )
}

/** The companies that get a group. A search finds them by their own data or by one of these users. */
export function getVisibleCompanies(people: readonly PlatformUserRow[]): Company[] {
  const { companies, companyFilter } = _saUsersState
  const term = searchTerm()
  const found = new Set(people.map(({ company_id }) => company_id))
  return companies.filter(
    ({ id, name, slug }) =>
      (!companyFilter || id === companyFilter) && (found.has(id) || matches(term, name, slug, id)),
  )
}

const searchTerm = (): string => normalizeArabic(_saUsersState.search)

const matches = (term: string, ...texts: (string | null)[]): boolean =>
  !term || texts.some((text) => normalizeArabic(text).includes(term))
