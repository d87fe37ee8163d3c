import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { isAbsolute, join, resolve, sep } from 'node:path'
import { backupsOf } from './backupFiles.ts'
import { companyDbFile, companyDbPath, dataConfigService } from './dataLocation.ts'
import { identityOf, isOnNetwork, meantPath, reasonOf, tryWriting } from './files.ts'
import { appPaths } from './paths.ts'

/** What a folder with company data consists of. */
export const DATA_FOLDERS = ['database', 'backups', 'attachments', 'documents', 'logs'] as const

const hasDatabase = (folder: string): boolean => existsSync(join(folder, 'database', 'qorvelium.db'))

/** A folder for the data of a further company: one that is not taken by another one's. */
export function getSuggestedNewDataDir(
  isTaken = hasDatabase,
  first = dataConfigService.getDefaultDataDir(),
): string {
  const numbered = Array.from({ length: 98 }, (_, index) => `${first} ${index + 2}`)
  return [first, ...numbered].find((folder) => !isTaken(folder)) ?? `${first} new`
}

/** Whether a file or folder would lie where anybody can fetch it without signing in. */
export function isServed(path: string): boolean {
  const { publicDir, downloadsDir } = appPaths()
  return isWithin(path, [publicDir, downloadsDir])
}

function isWithin(path: string, folders: readonly string[]): boolean {
  const place = identityOf(resolve(path)) + sep
  return folders.some((folder) => place.startsWith(identityOf(folder) + sep))
}

const holdsData = (folder: string): boolean =>
  identityOf(folder) === identityOf(dataConfigService.getDataPath())

/** Whether data would come to lie on another computer. Whoever has it there already can go on. */
const wouldLeaveComputer = (folder: string): boolean => isOnNetwork(folder) && !holdsData(folder)

/** Whether data would come to lie among the program's own files. What is there already can be opened, and moved away. */
function wouldMixWithProgram(folder: string): boolean {
  const { program, dataDir } = appPaths()
  return isWithin(folder, [program, dataDir]) && !companyDbFile(folder) && !holdsData(folder)
}

export type FolderCheck = { valid: true; normalizedPath: string } | { valid: false; error: string }

/** Whether company data can be put into a folder, which is made if it is missing. What it holds does not matter. */
export function validateTargetDirectory(named: unknown): FolderCheck {
  const path = typeof named === 'string' ? meantPath(named) : ''
  if (path === '') return { valid: false, error: 'يرجى تحديد مسار مجلد صالح.' }
  const normalizedPath = resolve(path)
  if (normalizedPath.toLowerCase().includes('program files')) {
    return {
      valid: false,
      error:
        'لا يمكن تخزين بيانات الأعمال داخل مجلد Program Files. يرجى اختيار مجلد مستقل مثل D:\\QORVELIUM Data أو C:\\QORVELIUM Data لضمان أمان بياناتك.',
    }
  }
  // A path of another system would become a folder inside the program's own.
  if (!isAbsolute(path)) {
    return {
      valid: false,
      error: `يرجى إدخال المسار الكامل لمجلد على هذا الجهاز، مثل: ${appPaths().fallbackDataDir}`,
    }
  }
  // The database cannot see there that a second server is at work in it, and both would damage it.
  if (wouldLeaveComputer(normalizedPath)) {
    return {
      valid: false,
      error:
        'لا يمكن العمل على بيانات محفوظة في جهاز آخر عبر الشبكة، فقد تتلف إذا فتحها خادمان معاً. يرجى اختيار مجلد على قرص هذا الجهاز، وتتصل به الأجهزة الأخرى عبر الشبكة المحلية.',
    }
  }
  if (isServed(normalizedPath)) {
    return {
      valid: false,
      error: 'لا يمكن حفظ البيانات في مجلد متاح للتنزيل دون تسجيل الدخول. يرجى اختيار مجلد آخر.',
    }
  }
  if (wouldMixWithProgram(normalizedPath)) {
    return {
      valid: false,
      error: `لا يمكن حفظ بيانات المنشأة داخل مجلد البرنامج نفسه، فقد يستبدله التحديث. يرجى اختيار مجلد مستقل، مثل: ${appPaths().fallbackDataDir}`,
    }
  }
  try {
    tryWriting(normalizedPath, '.write_test_', 'QORVELIUM_PERM_TEST')
    return { valid: true, normalizedPath }
  } catch (error) {
    const { code, message } = error as NodeJS.ErrnoException
    if (code === 'ENOSPC') return { valid: false, error: reasonOf(error) }
    return {
      valid: false,
      error: `المجلد المحدد غير قابل للكتابة أو يتطلب صلاحيات إضافية: ${code ?? message}`,
    }
  }
}

/** A text file for whoever comes upon the folder, with lines that end as Windows expects it. */
export function noticeText(title: string, lines: readonly string[]): string {
  const rule = '='.repeat(72)
  return [rule, title, rule, ...lines, rule].join('\r\n')
}

const warningFor = (folder: string): string =>
  noticeText('VUVIDAZUR AZE — مجلد تخزين بيانات الأعمال والملفات', [
    'تنبيه هام:',
    'هذا المجلد يحتوي على قاعدة البيانات والمعاملات المالية والنسخ الاحتياطية',
    'الخاصة بنظام VUVIDAZUR AZE التابع لشركتك.',
    '',
    'النسخ الاحتياطية محفوظة في المجلد التالي، فانسخه إلى قرص آخر بانتظام:',
    backupsOf(companyDbPath(folder)),
    '',
    'يرجى عدم حذف أو نقل أي ملفات من هذا المجلد يدوياً.',
    'لتغيير موقع هذا المجلد بأمان، استخدم أداة النقل المدمجة في إعدادات النظام داخل البرنامج.',
  ])

/** Makes what is missing of a data folder. */
export function ensureDirectoryStructure(folder = dataConfigService.getDataPath()): string {
  for (const name of DATA_FOLDERS) mkdirSync(join(folder, name), { recursive: true })
  try {
    writeFileSync(join(folder, 'README_DO_NOT_DELETE.txt'), warningFor(folder), { flag: 'wx' })
  } catch {
    // It stands there already, or the folder works without it.
  }
  return folder
}
