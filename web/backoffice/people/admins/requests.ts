/** The requests that several dialogs about an administrator share. */
import type { AdministratorDetails } from '../../../../src/backoffice/people/administrators.ts'
import type { CatalogueCategory } from '../../../../src/backoffice/people/catalogue.ts'
import { type Answer, accepted, refused } from '../../../kit/index.ts'
import { saApi } from '../../frame/index.ts'

export const pathOf = (id: string): string => `admins/${encodeURIComponent(id)}`

export const loadAdministrator = (id: string): Promise<Answer<AdministratorDetails>> =>
  saApi('GET', pathOf(id), undefined, { fallback: 'فشل تحميل بيانات المسؤول.' })

/**
 * Treats an empty catalogue as a failure, because saving a form without it would take away all permissions.
 */
export async function loadCatalogue(): Promise<Answer<readonly CatalogueCategory[]>> {
  const fallback = 'تعذر تحميل بيانات الصلاحيات.'
  const answer = await saApi<{ categories: CatalogueCategory[] }>('GET', 'permission-catalog', undefined, {
    fallback,
  })
  if (!answer.ok) return answer
  return answer.data.categories?.length > 0 ? accepted(answer.data.categories) : refused(fallback)
}
