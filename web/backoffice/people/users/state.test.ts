/*
 * Checks how the filters choose users and companies, using one table of cases. The shared state is
 * filled once with five users and two companies, and each case resets the filters before it sets
 * its own. Results are compared as ids joined by spaces, so the order counts as well.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { PlatformUserRow } from '../../../../src/backoffice/people/directory.ts'
import {
  _saUsersState,
  type Company,
  dropFilters,
  type Filters,
  getFilteredUsers,
  getVisibleCompanies,
  isPlatformAccount,
  UNASSIGNED,
} from './state.ts'

/**
 * Supplies the fields that the cases leave open. The cast permits an incomplete row, and a user
 * without `company_id` counts as unassigned.
 */
const user = (id: string, fields: Partial<PlatformUserRow>) =>
  ({
    id,
    name: id,
    email: null,
    username: null,
    status: 'ACTIVE',
    role_name: null,
    ...fields,
  }) as PlatformUserRow

const company = (id: string, name: string, slug: string) => ({ id, name, slug }) as Company

// `lead` is a super administrator who also has a company, which separates the platform rule from
// the mere lack of a company.
Object.assign(_saUsersState, {
  companies: [company('c1', 'شركة الأفق', 'ufuq'), company('c2', "O'Neil & Sons", 'oneil')],
  users: [
    user('hala', {
      company_id: 'c1',
      company_name: 'شركة الأفق',
      role_name: 'Accountant',
      email: 'HALA@ufuq.com',
    }),
    user('omar', { company_id: 'c1', company_name: 'شركة الأفق', status: 'INVITED' }),
    user('root', { is_super_admin: 1 }),
    user('lead', { is_super_admin: 1, company_id: 'c2', company_name: "O'Neil & Sons" }),
    user('support', {}),
  ],
})

/**
 * `DISABLED` finds `omar`, who is `INVITED`, because it covers every status but `ACTIVE`. The role
 * filter leaves both companies visible, since without a search term only the company filter
 * narrows them.
 */
const cases: [Partial<Filters>, users: string, companies: string][] = [
  [{}, 'hala omar root lead support', 'c1 c2'],
  [{ search: '  ' }, 'hala omar root lead support', 'c1 c2'],
  // All spellings match, and so does the name of the company.
  [{ search: 'الافق' }, 'hala omar', 'c1'],
  [{ search: 'hala@UFUQ' }, 'hala', 'c1'],
  // A company is also found by its code, even if no user matches.
  [{ search: 'oneil' }, '', 'c2'],
  [{ search: "o'neil" }, 'lead', 'c2'],
  [{ companyFilter: 'c1', statusFilter: 'DISABLED' }, 'omar', 'c1'],
  [{ companyFilter: UNASSIGNED }, 'root support', ''],
  [{ roleFilter: 'Accountant' }, 'hala', 'c1 c2'],
]

for (const [filters, users, companies] of cases)
  test(`filters the users by ${JSON.stringify(filters)}`, () => {
    // `dropFilters` returns the state itself, so the case's filters are written straight into it.
    Object.assign(dropFilters(), filters)
    const shown = getFilteredUsers()
    const ofCompanies = shown.filter((one) => !isPlatformAccount(one))
    assert.ok(ofCompanies.every(({ company_id }) => company_id))
    assert.equal(shown.map(({ id }) => id).join(' '), users)
    assert.equal(
      getVisibleCompanies(ofCompanies)
        .map(({ id }) => id)
        .join(' '),
      companies,
    )
  })
