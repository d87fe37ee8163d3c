/** What the dialogs about one administrator ask the server for. */
import type { AdministratorDetails } from '../../../../src/backoffice/people/administrators.ts'
import type { CatalogueCategory } from '../../../../src/backoffice/people/catalogue.ts'
import { type Answer, accepted, refused } from '../../../kit/index.ts'
import { saApi } from '../../frame/index.ts'

export const pathOf = (id: string): string => `admins/${encodeURIComponent(id)}`

export const loadAdministrator = (id: string): Promise<Answer<AdministratorDetails>> =>
  saApi('GET', pathOf(id), undefined, { fallback: 'فشل تحميل بيانات المسؤول.' })

/** A form without a catalogue would take all rights away when it is saved, so an empty one is none. */
export async function loadCatalogue(): Promise<Answer<readonly CatalogueCategory[]>> {
  const fallback = 'تعذر تحميل بيانات الصلاحيات.'
  const answer = await saApi<{ categories: CatalogueCategory[] }>('GET', 'permission-catalog', undefined, {
    fallback,
  })
  if (!answer.ok) return answer
  return answer.data.categories?.length > 0 ? accepted(answer.data.categories) : refused(fallback)
}
