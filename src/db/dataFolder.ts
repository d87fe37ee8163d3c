/** Checks whether a folder is suitable for company data, and creates its subfolders. */
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { isAbsolute, join, resolve, sep } from 'node:path'
import { backupFolderOf } from './backupFiles.ts'
import { companyDbFile, companyDbPath, dataConfigService } from './dataLocation.ts'
import {
  assertWritable,
  comparablePathOf,
  explainFileError,
  isOnNetwork,
  normalizeTypedPath,
} from './files.ts'
import { appPaths } from './paths.ts'

/** The subfolders of a data folder. */
export const DATA_FOLDERS = ['database', 'backups', 'attachments', 'documents', 'logs'] as const

const hasDatabase = (folder: string): boolean => existsSync(join(folder, 'database', 'qorvelium.db'))

/** Suggests a folder for the data of another company: the first that holds no database yet. */
export function getSuggestedNewDataDir(
  isTaken = hasDatabase,
  first = dataConfigService.getDefaultDataDir(),
): string {
  return numberedFolders(first).find((folder) => !isTaken(folder)) ?? `${first} new`
}

/** The names that the folders of several companies get, such as "Data", "Data 2" and so on. */
export const numberedFolders = (first: string): string[] => [
  first,
  ...Array.from({ length: 98 }, (_, index) => `${first} ${index + 2}`),
]

/** Whether a path lies in a folder that the server offers for download without a sign-in. */
export function isDownloadable(path: string): boolean {
  const { publicDir, downloadsDir } = appPaths()
  return isWithin(path, [publicDir, downloadsDir])
}

function isWithin(path: string, folders: readonly string[]): boolean {
  const comparedPath = comparablePathOf(resolve(path)) + sep
  return folders.some((folder) => comparedPath.startsWith(comparablePathOf(folder) + sep))
}

const isActiveDataFolder = (folder: string): boolean =>
  comparablePathOf(folder) === comparablePathOf(dataConfigService.getDataPath())

/** Whether data would be placed on another computer. Data that already lies there may stay. */
const wouldLeaveComputer = (folder: string): boolean => isOnNetwork(folder) && !isActiveDataFolder(folder)

/**
 * Whether data would be placed among the program's files. A database that is already there can still be
 * opened and moved away.
 */
function wouldMixWithProgram(folder: string): boolean {
  const { program, dataDir } = appPaths()
  return isWithin(folder, [program, dataDir]) && !companyDbFile(folder) && !isActiveDataFolder(folder)
}

export type FolderCheck = { valid: true; normalizedPath: string } | { valid: false; error: string }

/**
 * Checks whether company data can be stored in a folder, and creates the folder if it is
 * missing. It need not be empty.
 */
export function validateTargetDirectory(named: unknown): FolderCheck {
  const path = typeof named === 'string' ? normalizeTypedPath(named) : ''
  if (path === '') return { valid: false, error: 'يرجى تحديد مسار مجلد صالح.' }
  const normalizedPath = resolve(path)
  if (normalizedPath.toLowerCase().includes('program files')) {
    return {
      valid: false,
      error:
        'لا يمكن تخزين بيانات الأعمال داخل مجلد Program Files. يرجى اختيار مجلد مستقل مثل D:\\QORVELIUM Data أو C:\\QORVELIUM Data لضمان أمان بياناتك.',
    }
  }
  // A relative path, or one of another operating system, would become a subfolder of the program folder.
  if (!isAbsolute(path)) {
    return {
      valid: false,
      error: `يرجى إدخال المسار الكامل لمجلد على هذا الجهاز، مثل: ${appPaths().fallbackDataDir}`,
    }
  }
  // File locks are unreliable on a network share: two servers could open the database at once and damage it.
  if (wouldLeaveComputer(normalizedPath)) {
    return {
      valid: false,
      error:
        'لا يمكن العمل على بيانات محفوظة في جهاز آخر عبر الشبكة، فقد تتلف إذا فتحها خادمان معاً. يرجى اختيار مجلد على قرص هذا الجهاز، وتتصل به الأجهزة الأخرى عبر الشبكة المحلية.',
    }
  }
  if (isDownloadable(normalizedPath)) {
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
    assertWritable(normalizedPath, '.write_test_', 'QORVELIUM_PERM_TEST')
    return { valid: true, normalizedPath }
  } catch (error) {
    const { code, message } = error as NodeJS.ErrnoException
    if (code === 'ENOSPC') return { valid: false, error: explainFileError(error) }
    return {
      valid: false,
      error: `المجلد المحدد غير قابل للكتابة أو يتطلب صلاحيات إضافية: ${code ?? message}`,
    }
  }
}

/** The text of a notice file, with Windows line endings. */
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
    backupFolderOf(companyDbPath(folder)),
    '',
    'يرجى عدم حذف أو نقل أي ملفات من هذا المجلد يدوياً.',
    'لتغيير موقع هذا المجلد بأمان، استخدم أداة النقل المدمجة في إعدادات النظام داخل البرنامج.',
  ])

/** Creates the missing subfolders of a data folder, and its warning file. */
export function ensureDirectoryStructure(folder = dataConfigService.getDataPath()): string {
  for (const name of DATA_FOLDERS) mkdirSync(join(folder, name), { recursive: true })
  try {
    writeFileSync(join(folder, 'README_DO_NOT_DELETE.txt'), warningFor(folder), { flag: 'wx' })
  } catch {
    // The file exists already, or cannot be written. The data folder works without it.
  }
  return folder
}
