import { assertCompanyOpen } from '../access/companies.ts'
import { addUsersCreatedBySupport } from '../access/companyCopies.ts'
import type { Company } from '../access/types.ts'
import { deleteCompanies } from '../db/companyDeletion.ts'
import { DEFAULT_DB_PATH, db } from '../db/connections.ts'
import { companyDbPath } from '../db/dataLocation.ts'
import { replaceCompanyDatabase } from '../db/exchange.ts'
import { migrateDataDirectory } from '../db/relocation.ts'
import { runSeed } from '../db/seed.ts'
import type { RequestData } from '../http/requestFields.ts'
import { companyToOpen, isProgramFolder, WITHOUT_BOOKS } from './existingCompany.ts'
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
    // Sessions in the program's own file are kept, because those of platform administrators are among them.
    const company = switchTo(folder, known.id, { keepsSessions: companyDbPath(folder) === DEFAULT_DB_PATH })
    assertCompanyOpen(company)
    addUsersCreatedBySupport(company.id)
    const administrator = authenticateFor(company, recordOf(sent.admin))
    return completeResume({ company, administrator, dataPath: mustMoveOut ? moveOut() : folder }, caller)
  })
}

function switchTo(folder: string, companyId: string, options?: { keepsSessions: boolean }): Company {
  replaceCompanyDatabase(() => db.switchPath(companyDbPath(folder)), options)
  runSeed()
  const company = db.get<Company>('SELECT * FROM companies WHERE id = ?', companyId)
  if (!company) throw folderRefusal('لا توجد بيانات المنشأة في هذا المجلد.')
  return company
}

/**
 * Moves the books from a program's own file into a folder of their own. Another program may be deleted with its data. The file
 * also has a record of every other company for which the program has worked, whose users would find empty books there.
 */
function moveOut(): string {
  const { newPath } = migrateDataDirectory(proposedFolder())
  deleteCompanies(
    db,
    db.all<{ id: string }>(WITHOUT_BOOKS).map(({ id }) => id),
  )
  return newPath
}
