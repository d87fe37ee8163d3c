import { numberedFolders } from '../db/dataFolder.ts'
import { companyDbFile, dataConfigService, foldersWithBooks } from '../db/dataLocation.ts'
import { statOf } from '../db/files.ts'
import { appPaths } from '../db/paths.ts'
import { companyToOpen } from './existingCompany.ts'
import { isInUse } from './folder.ts'

/**
 * The folder to propose for opening an existing company: of the known and the usual folders, the one whose company
 * was last used. The company that is open now is left out.
 */
export function lastUsedFolder(): string | undefined {
  const usual = [dataConfigService.getDefaultDataDir(), appPaths().fallbackDataDir].flatMap(numberedFolders)
  const found = [...new Set([...foldersWithBooks(), ...usual])]
    .filter((folder) => companyDbFile(folder) && !isInUse(folder))
    .toSorted((one, other) => lastUseOf(other) - lastUseOf(one))
  for (const folder of found) {
    try {
      return companyToOpen(folder).folder
    } catch {
      // It contains no company, or an old copy of data that was moved.
    }
  }
  return undefined
}

/** In milliseconds. New entries are first written to the log. */
function lastUseOf(folder: string): number {
  const file = companyDbFile(folder)
  return Math.max(...[file, `${file}-wal`].map((path) => statOf(path ?? '')?.mtimeMs ?? 0))
}
