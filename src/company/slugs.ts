import type { Db } from '../db/connections.ts'

/** A company's name for use in addresses: Latin letters and digits, with hyphens between them. */
export function slugOf(name: string): string {
  return (
    name
      .toLowerCase()
      .replace(/[^a-z0-9]+/g, '-')
      .replace(/^-|-$/g, '') || 'tenant'
  )
}

/** The slug itself or, if another company in the file has it, the slug with the first free number. */
export function freeSlug(file: Pick<Db, 'get'>, slug: string, companyId: string): string {
  const taken = 'SELECT 1 FROM companies WHERE ? IN (slug, email) AND id <> ?'
  let free = slug
  for (let number = 1; file.get(taken, free, companyId); number++) free = `${slug}-${number}`
  return free
}
