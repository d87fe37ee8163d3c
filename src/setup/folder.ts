import { isAbsolute, resolve } from 'node:path'
import { isolateLeftToRight } from '../../core/text.ts'
import { db } from '../db/connections.ts'
import {
  ensureDirectoryStructure,
  getSuggestedNewDataDir,
  validateTargetDirectory,
} from '../db/dataFolder.ts'
import {
  companyDbFile,
  companyDbPath,
  dataConfigService,
  followMoves,
  MOVED_NOTICE,
} from '../db/dataLocation.ts'
import { explainFileError, normalizeTypedPath, statOf } from '../db/files.ts'
import { appPaths } from '../db/paths.ts'
import { Refusal } from '../http/refusal.ts'
import { fieldCode } from './requests.ts'

/** The folder that the environment names. It is used at every start, so no other folder can be chosen. */
const fixedFolder = (): string | undefined =>
  process.env.QORVELIUM_DATA_DIR ? dataConfigService.getDataPath() : undefined

/**
 * The folder to propose for a new company: the first free one, but never the program's own, which an update
 * may replace.
 */
export function proposedFolder(): string {
  const { dataDir, fallbackDataDir } = appPaths()
  const usual = dataConfigService.getDefaultDataDir()
  const isTaken = (folder: string) => companyDbFile(folder) !== undefined
  return fixedFolder() ?? getSuggestedNewDataDir(isTaken, usual === dataDir ? fallbackDataDir : usual)
}

/** The folder that a request names, or else the default one. */
export const folderOrDefault = (named: unknown): unknown =>
  named || (fixedFolder() ?? dataConfigService.getDefaultDataDir())

/** Whether a folder contains the database that is open. */
export const isInUse = (folder: string): boolean =>
  isSamePath(companyDbPath(followMoves(resolve(normalizeTypedPath(folder)))), db.getActivePath())

function isSamePath(one: string, other: string): boolean {
  const comparable = (path: string) =>
    process.platform === 'win32' ? resolve(normalizeTypedPath(path)).toLowerCase() : resolve(path)
  return comparable(one) === comparable(other)
}

/**
 * Checks whether a setup may use a folder, and throws if it may not. If the data in the folder was moved, the
 * result is its new folder.
 */
export function usableFolder(folder: unknown): string {
  const fixed = fixedFolder()
  if (fixed && !(typeof folder === 'string' && isSamePath(folder, fixed)))
    throw folderRefusal(
      `يحدد إعداد الخادم مجلد البيانات، ولا يمكن اختيار مجلد غيره: ${isolateLeftToRight(fixed)}. لاختيار مجلد آخر احذف متغير البيئة QORVELIUM_DATA_DIR وأعد تشغيل البرنامج.`,
    )
  const check = validateTargetDirectory(folder)
  if (!check.valid) throw folderRefusal(check.error)

  const currentFolder = followMoves(check.normalizedPath)
  if (currentFolder !== check.normalizedPath && !companyDbFile(currentFolder))
    throw folderRefusal(
      `نُقلت بيانات هذا المجلد من قبل إلى: ${isolateLeftToRight(currentFolder)}، وما بقي فيه نسخة قديمة. صِل القرص إن كان مفصولاً، أو اختر المجلد الذي فيه البيانات الآن. أما إن ضاعت البيانات، أو أعدتها بنفسك إلى هذا المجلد، فاحذف منه الملف ${isolateLeftToRight(MOVED_NOTICE)} ثم أعد المحاولة.`,
    )
  return currentFolder
}

/**
 * Like `usableFolder`, for opening an existing company. It refuses a missing folder, because a mistyped one
 * would otherwise be created.
 */
export function existingFolder(folder: unknown): string {
  const path = typeof folder === 'string' ? normalizeTypedPath(folder) : ''
  if (isAbsolute(path) && !statOf(path)?.isDirectory())
    throw folderRefusal(`لا يوجد مجلد بهذا المسار: ${isolateLeftToRight(path)}`)
  return usableFolder(folder)
}

/** Creates the subfolders for a company's data. */
export function prepareFolder(folder: unknown): string {
  const usable = usableFolder(folder)
  try {
    return ensureDirectoryStructure(usable)
  } catch (error) {
    throw folderRefusal(`تعذر إنشاء مجلدات التخزين في المسار المحدد: ${explainFileError(error)}`)
  }
}

export const folderRefusal = (message: string): Refusal =>
  new Refusal(`[خطوة 2: مسار التخزين] ${message}`, { code: fieldCode('storage.dataPath') })
