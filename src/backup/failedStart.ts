/**
 * Explains a failed start to the user: where the database is expected, which backups exist, and how to
 * restore the data.
 */
import { existsSync } from 'node:fs'
import { dirname } from 'node:path'
import { isolateLeftToRight } from '../../core/text.ts'
import { getActiveDbPath } from '../db/connections.ts'
import { companyDbPath, dataConfigService, dataDirFromEnvironment } from '../db/dataLocation.ts'
import { isDiskFull } from '../db/files.ts'
import { appPaths } from '../db/paths.ts'
import { diskSpaceOf, getStorageDetails } from '../db/storageReport.ts'
import type { FailedStart } from '../http/failedStartPage.ts'
import { Refusal } from '../http/refusal.ts'

const MAX_LISTED_BACKUPS = 5

/**
 * A refusal explains itself, and a full disk only needs space. Other errors are shown with the steps to get the data
 * back.
 */
export function explainFailedStart(error: unknown): FailedStart {
  if (error instanceof Refusal) return { reason: error.message }
  const file = expectedFile()
  const location = (path: string) => ({ heading: 'مكان قاعدة البيانات', items: [isolateLeftToRight(path)] })
  if (isDiskFull(error)) return { reason: DISK_FULL, lists: [location(fileOnFullestDisk(file))] }
  const isThere = existsSync(file)
  const { backupsList } = getStorageDetails({ path: file, integrityStatus: '' }).backup
  const backups = backupsList
    .slice(0, MAX_LISTED_BACKUPS)
    .map(
      ({ filePath, createdAt }) =>
        `${isolateLeftToRight(createdAt.slice(0, 10))} — ${isolateLeftToRight(filePath)}`,
    )
  return {
    reason: isThere ? describeError(error) : MISSING,
    lists: [
      location(file),
      ...(backups.length > 0 ? [{ heading: 'أحدث النسخ الاحتياطية على هذا الجهاز', items: backups }] : []),
      {
        heading: 'إن لم ينفع ذلك، تعود البيانات هكذا',
        items: recoverySteps(file, isThere),
        isNumbered: true,
      },
    ],
  }
}

/** If the drive is missing, `getActiveDbPath` throws, but the configuration still has the path. */
function expectedFile(): string {
  try {
    return getActiveDbPath()
  } catch {
    const configured = dataDirFromEnvironment() ? undefined : dataConfigService.config.dataPath
    return companyDbPath(configured ?? dataConfigService.getDataPath())
  }
}

/** The program's own database may be on another disk than the company's, and the start writes to both. */
function fileOnFullestDisk(companyFile: string): string {
  const { platformDb } = appPaths()
  const freeBytes = (path: string) => diskSpaceOf(dirname(path))?.freeBytes ?? Number.POSITIVE_INFINITY
  return freeBytes(platformDb) < freeBytes(companyFile) ? platformDb : companyFile
}

const DISK_FULL =
  'لا توجد مساحة كافية على القرص الذي عليه قاعدة البيانات. أخلِ مساحة عليه، ثم شغّل البرنامج من جديد.'

const MISSING =
  'لم يُعثر على بيانات المنشأة في مكانها. إن كانت على قرص غير موصول، أو نُقل مجلدها أو تغيّر اسمه، فأعِده كما كان ثم شغّل البرنامج من جديد.'

function describeError(error: unknown): string {
  const { code = '' } = error as NodeJS.ErrnoException
  return /^SQLITE_(NOTADB|CORRUPT)/.test(code)
    ? 'قاعدة بيانات المنشأة تالفة ولا يمكن فتحها.'
    : `تعذر فتح قاعدة بيانات المنشأة. أغلق أي برنامج آخر يستخدمها، وتأكد من إمكان الكتابة في مجلدها، ثم شغّل البرنامج من جديد. السبب: ${isolateLeftToRight(code || 'ERROR')}`
}

const DATA_ELSEWHERE =
  'إن كان مجلد البيانات سليماً في مكان آخر، كأن تغيّر حرف القرص، فاختر "فتح منشأة موجودة من مجلدها" وحدده، فتعود كل البيانات ولا يلزم شيء بعد ذلك.'

function recoverySteps(file: string, isThere: boolean): string[] {
  const { configFile, sharedConfigFile } = appPaths()
  const records = [...new Set([configFile, sharedConfigFile])].filter((record) => existsSync(record))
  return [
    'أغلق البرنامج نهائياً.',
    ...(isThere ? [`انقل الملف التالف إلى مكان آخر، ولا تحذفه: ${isolateLeftToRight(file)}`] : []),
    ...(dataDirFromEnvironment()
      ? ['احذف متغير البيئة QORVELIUM_DATA_DIR، لأنه يحدد مجلد البيانات ويمنع اختيار غيره.']
      : []),
    ...records.map((record) => `احذف الملف الذي يسجّل مكان البيانات: ${isolateLeftToRight(record)}`),
    `شغّل البرنامج، وافتح ${isolateLeftToRight(`http://localhost:${process.env.PORT || 3000}/first-run`)} في المتصفح.`,
    // Windows may give a drive another letter. The data on it is then newer than the latest backup.
    ...(isThere ? [] : [DATA_ELSEWHERE]),
    'إن ضاعت البيانات، أعدّ المنشأة كما في المرة الأولى.',
    'افتح "إدارة قاعدة البيانات والنسخ الاحتياطي"، ثم "استعادة نسخة احتياطية"، واختر أحدث نسخة.',
  ]
}
