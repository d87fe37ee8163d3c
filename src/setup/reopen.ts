import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { assertCompanyOpen } from '../access/companies.ts'
import { addUsersCreatedBySupport, HAS_BOOKS } from '../access/companyCopies.ts'
import type { Company } from '../access/types.ts'
import { deleteCompanies } from '../db/companyDeletion.ts'
import { DEFAULT_DB_PATH, db } from '../db/connections.ts'
import { companyDbFile, companyDbPath } from '../db/dataLocation.ts'
import { replaceCompanyDatabase } from '../db/exchange.ts'
import { migrateDataDirectory } from '../db/relocation.ts'
import { runSeed } from '../db/seed.ts'
import type { RequestData } from '../http/requestFields.ts'
import { companyToOpen } from './existingCompany.ts'
import { folderRefusal, isInUse, proposedFolder } from './folder.ts'
import { type Caller, recordOf } from './requests.ts'
import { restoreServerOnFailure } from './restoreServerOnFailure.ts'
import { authenticateFor, completeResume } from './resume.ts'
import type { ResumeResult } from './types.ts'

/**
 * Makes the server work for a company whose books are in the given folder. The server may have worked for it
 * before, or the books may come from another machine. An administrator of the company has to enter his
 * password.
 */
export function reopenCompany(sent: RequestData, caller: Caller): ResumeResult {
  const { folder, company: known } = companyToOpen(recordOf(sent.storage).dataPath)
  return restoreServerOnFailure(() => {
    const mustMoveOut = isProgramFolder(folder) && !isInUse(folder)
    const company = switchTo(folder, known.id)
    assertCompanyOpen(company)
    addUsersCreatedBySupport(company.id)
    const administrator = authenticateFor(company, recordOf(sent.admin))
    if (mustMoveOut) moveOut()
    return completeResume({ company, administrator }, caller)
  })
}

/** Whether a folder is the `data` of this program, or lies beside another one, with which users may delete it. */
const isProgramFolder = (folder: string): boolean =>
  companyDbFile(folder) === DEFAULT_DB_PATH || existsSync(join(folder, '..', 'src', 'server.ts'))

function switchTo(folder: string, companyId: string): Company {
  const file = companyDbPath(folder)
  // Sessions in the program's own file are kept, because those of platform administrators are among them.
  replaceCompanyDatabase(() => db.switchPath(file), { keepsSessions: file === DEFAULT_DB_PATH })
  runSeed()
  const company = db.get<Company>('SELECT * FROM companies WHERE id = ?', companyId)
  if (!company) throw folderRefusal('لا توجد بيانات المنشأة في هذا المجلد.')
  return company
}

/**
 * Moves the books from a program's own file into a folder of their own. Another program may be deleted with its data. The file
 * also has a record of every other company for which the program has worked, whose users would find empty books there.
 */
function moveOut(): void {
  migrateDataDirectory(proposedFolder())
  const records = db.all<{ id: string }>(
    `SELECT id FROM companies c WHERE id <> 'system' AND NOT ${HAS_BOOKS}`,
  )
  deleteCompanies(
    db,
    records.map(({ id }) => id),
  )
}
