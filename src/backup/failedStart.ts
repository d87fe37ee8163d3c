/**
 * Explains a failed start to the user: where the database is expected, which backups exist, and how to
 * restore the data.
 */
import { closeSync, existsSync, openSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { isolateLeftToRight } from '../../core/text.ts'
import { companyDbPath, dataConfigService, dataDirFromEnvironment, MOVED_NOTICE } from '../db/dataLocation.ts'
import { isDiskFull } from '../db/files.ts'
import { OLDER_PROGRAM } from '../db/migrations/engine.ts'
import { MIGRATIONS } from '../db/migrations/registry.ts'
import { appPaths } from '../db/paths.ts'
import { diskSpaceOf, getStorageDetails } from '../db/storageReport.ts'
import type { FailedStart } from '../http/failedStartPage.ts'
import { Refusal } from '../http/refusal.ts'
import { BEFORE_UPDATE } from './places.ts'

const MAX_LISTED_BACKUPS = 5

/**
 * A refusal explains itself, and a full disk or missing permissions need no restore. Other errors are shown with the
 * steps to get the data back.
 */
export function explainFailedStart(error: unknown): FailedStart {
  if (error instanceof Refusal)
    return { reason: error.message, lists: error.code === OLDER_PROGRAM ? explainWayBack() : [] }
  const file = expectedFile()
  const location = (path: string) => ({ heading: 'مكان قاعدة البيانات', items: [isolateLeftToRight(path)] })
  if (isDiskFull(error)) return { reason: DISK_FULL, lists: [location(fileOnFullestDisk(file))] }
  const closed = [file, appPaths().platformDb].find(isForbidden)
  if (closed) return { reason: FORBIDDEN, lists: [location(closed)] }
  const isThere = existsSync(file)
  const backups = listBackups(file)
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

/** For users who went back to an earlier version on purpose, because they cannot work with the new one. */
function explainWayBack(): FailedStart['lists'] {
  const file = expectedFile()
  const latest = MIGRATIONS.at(-1)?.version ?? 0
  const backups = listBackups(
    file,
    (name) =>
      name.startsWith(BEFORE_UPDATE) && Number.parseInt(name.slice(BEFORE_UPDATE.length), 10) <= latest,
  )
  if (backups.length === 0) return []
  const files = [...new Set([file, appPaths().platformDb])].filter((one) => existsSync(one))
  return [
    { heading: 'النسخ الاحتياطية من قبل التحديث', items: backups },
    {
      heading: 'للبقاء على هذا الإصدار تعود البيانات كما كانت قبل التحديث هكذا، دون ما أُدخل بعده',
      items: [
        CLOSE,
        ...files.map((one) => `انقل هذا الملف إلى مكان آخر، ولا تحذفه: ${isolateLeftToRight(one)}`),
        ...stepsToSetup(),
        'أعدّ المنشأة كما في المرة الأولى.',
        `${OPEN_RESTORE} واختر أحدث نسخة من القائمة أعلاه.`,
      ],
      isNumbered: true,
    },
  ]
}

const listBackups = (file: string, isListed = (_name: string) => true): string[] =>
  getStorageDetails({ path: file, integrityStatus: '' })
    .backup.backupsList.filter(({ fileName }) => isListed(fileName))
    .slice(0, MAX_LISTED_BACKUPS)
    .map(
      ({ filePath, createdAt }) =>
        `${isolateLeftToRight(createdAt.slice(0, 10))} — ${isolateLeftToRight(filePath)}`,
    )

/** Whether the data belongs to another user of this computer, who has not shared it. It then only seems to be missing. */
function isForbidden(file: string): boolean {
  try {
    closeSync(openSync(file, 'r+'))
    return false
  } catch (error) {
    return ['EACCES', 'EPERM'].includes((error as NodeJS.ErrnoException).code ?? '')
  }
}

const expectedFile = (): string => companyDbPath(dataConfigService.getDataPath())

/** The program's own database may be on another disk than the company's, and the start writes to both. */
function fileOnFullestDisk(companyFile: string): string {
  const { platformDb } = appPaths()
  const freeBytes = (path: string) => diskSpaceOf(dirname(path))?.freeBytes ?? Number.POSITIVE_INFINITY
  return freeBytes(platformDb) < freeBytes(companyFile) ? platformDb : companyFile
}

/** The failed program goes on showing its page, and a second start would only open that page again. */
const START_AGAIN = 'ثم أغلق البرنامج نهائياً أو أعد تشغيل الجهاز، وشغّل البرنامج من جديد.'

const DISK_FULL = `لا توجد مساحة كافية على القرص الذي عليه قاعدة البيانات. أخلِ مساحة عليه، ${START_AGAIN}`

const FORBIDDEN = `لا يملك حسابك على هذا الجهاز صلاحية فتح قاعدة البيانات والكتابة فيها. شغّل البرنامج من الحساب الذي أُعدّت منه المنشأة، أو امنح حسابك صلاحية التعديل على مجلدها، ${START_AGAIN}`

const MISSING = `لم يُعثر على بيانات المنشأة في مكانها. إن كانت على قرص غير موصول، أو نُقل مجلدها أو تغيّر اسمه، فأعِده كما كان. وإن كان البرنامج نفسه في مجلد جديد، فانقل إليه المجلد "data" من مجلده السابق. ${START_AGAIN}`

function describeError(error: unknown): string {
  const { code = '' } = error as NodeJS.ErrnoException
  return /^SQLITE_(NOTADB|CORRUPT)/.test(code)
    ? 'قاعدة بيانات المنشأة تالفة ولا يمكن فتحها.'
    : `تعذر فتح قاعدة بيانات المنشأة. أغلق أي برنامج آخر يستخدمها، وتأكد من إمكان الكتابة في مجلدها، ${START_AGAIN} السبب: ${isolateLeftToRight(code || 'ERROR')}`
}

const DATA_ELSEWHERE =
  'إن كان مجلد البيانات سليماً في مكان آخر، كأن تغيّر حرف القرص، فاختر "فتح منشأة موجودة من مجلدها" وحدده، فتعود كل البيانات ولا يلزم شيء بعد ذلك.'

const CLOSE = 'أغلق البرنامج نهائياً.'
const OPEN_RESTORE = 'افتح "إدارة قاعدة البيانات والنسخ الاحتياطي"، ثم "استعادة نسخة احتياطية"،'

function stepsToSetup(): string[] {
  const { configFile, sharedConfigFile, dataDir } = appPaths()
  const configs = [...new Set([configFile, sharedConfigFile])].filter((file) => existsSync(file))
  // Without a configuration, the notice of the last move leads to the data, and keeps the old copy beside it closed.
  const notice = join(dataDir, MOVED_NOTICE)
  const isMoved = configs.length === 0 && existsSync(notice)
  return [
    ...(dataDirFromEnvironment()
      ? ['احذف متغير البيئة QORVELIUM_DATA_DIR، لأنه يحدد مجلد البيانات ويمنع اختيار غيره.']
      : []),
    ...(isMoved
      ? [`انقل هذه النسخة القديمة إلى مكان آخر، ولا تحذفها: ${isolateLeftToRight(companyDbPath(dataDir))}`]
      : []),
    ...(isMoved ? [notice] : configs).map(
      (record) => `احذف الملف الذي يسجّل مكان البيانات: ${isolateLeftToRight(record)}`,
    ),
    `شغّل البرنامج، وافتح ${isolateLeftToRight(`http://localhost:${process.env.PORT || 3000}/first-run`)} في المتصفح.`,
  ]
}

function recoverySteps(file: string, isThere: boolean): string[] {
  return [
    CLOSE,
    ...(isThere ? [`انقل الملف التالف إلى مكان آخر، ولا تحذفه: ${isolateLeftToRight(file)}`] : []),
    ...stepsToSetup(),
    // Windows may give a drive another letter. The data on it is then newer than the latest backup.
    ...(isThere ? [] : [DATA_ELSEWHERE]),
    'إن ضاعت البيانات، أعدّ المنشأة كما في المرة الأولى.',
    `${OPEN_RESTORE} واختر أحدث نسخة.`,
  ]
}
