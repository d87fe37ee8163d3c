/**
 * The program's own file has a copy of every company that has worked here, with its users, also if the company's books are in
 * another folder. If that folder is no longer known, for example because `config.json` was lost, the program opens its own
 * file. Then nobody may work in a copy without books.
 */
import { centralDb, db, hasOwnPlatformFile } from '../db/connections.ts'
import { inPlatformFile, isVendorServer } from './accounts.ts'
import { companiesWithBooks, healTenantToCentral } from './companyCopies.ts'

const PLACE = 'SELECT path FROM latest_books WHERE company_id = ?'

/** Whether the open file only has a copy of a company. */
export function areBooksElsewhere(companyId: string): boolean {
  if (hasOwnPlatformFile() || db.get('SELECT 1 FROM branches WHERE company_id = ?', companyId)) return false
  const place = db.get<{ path: string }>(PLACE, companyId)?.path
  // On the vendor's server, an unknown place means that a new company has not begun its books yet.
  return place ? place !== db.getActivePath() : !isVendorServer()
}

/** Whether a new company would begin its books apart from those of all others. */
export const wouldBeginElsewhere = (): boolean =>
  companiesWithBooks().length === 0 &&
  (hasOwnPlatformFile()
    ? inPlatformFile((file) => file.get('SELECT 1 FROM branches')) !== undefined
    : db.get('SELECT 1 FROM latest_books') !== undefined)

/** The database files in which companies have their books. */
export const filesWithBooks = (): string[] =>
  centralDb.all<{ path: string }>('SELECT DISTINCT path FROM latest_books').map(({ path }) => path)

/** Copies the companies whose books have just been opened here into the program's own file. */
export function recordPlaceOfBooks(): void {
  // Earlier versions also recorded steps of the work. After a restore, they would take these books for an old copy.
  const isRecorded = 'SELECT 1 FROM latest_books WHERE company_id = ? AND path = ? AND steps IS NULL'
  const ids = inPlatformFile((file) =>
    companiesWithBooks().filter((id) => !file.get(isRecorded, id, db.getActivePath())),
  )
  for (const id of ids ?? []) healTenantToCentral(id)
}
