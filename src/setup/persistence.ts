import { existsSync } from 'node:fs'
import { verifyPassword } from '../access/passwords.ts'
import { Connection } from '../db/connection.ts'
import { explainFileError } from '../db/files.ts'
import { hasTable } from '../db/schema.ts'
import { Refusal } from '../http/refusal.ts'

export interface WrittenSetup {
  dbPath: string
  companyId: string
  userId: string
  /** If it is missing, the password is not tested. */
  plainPassword?: string
}

export interface PersistenceReport {
  verified: true
  companyName: string
  accountsCount: number
  databasePath: string
}

const TABLES = 'companies users roles permissions user_roles accounts branches company_settings'.split(' ')
const MIN_ACCOUNTS = 100

/** Reads from the disk what a setup must have written. It opens the file again, as the next start will do. */
export function verifySetupPersistence(written: WrittenSetup): PersistenceReport {
  const { dbPath, companyId } = written
  if (!existsSync(dbPath))
    throw failure('التخزين', `ملف قاعدة البيانات غير موجود في المسار المحدد: ${dbPath}`)
  const file = openIntactFile(dbPath)
  try {
    for (const table of TABLES)
      if (!hasTable(file, table))
        throw failure('الجداول', `الجدول الأساسي (${table}) غير موجود في قاعدة البيانات.`)
    const companyName = readCompany(file, companyId)
    checkAdministrator(file, written)
    return {
      verified: true,
      companyName,
      accountsCount: countAccounts(file, companyId),
      databasePath: dbPath,
    }
  } finally {
    file.close()
  }
}

const failure = (subject: string, message: string): Refusal =>
  new Refusal(`[خطوة 7: التحقق من ${subject}] ${message}`)

function openIntactFile(dbPath: string): Connection {
  const damaged = (reason: string) => failure('التخزين', `تعذر التحقق من سلامة قاعدة البيانات: ${reason}`)
  let file: Connection | undefined
  let answer: string | undefined
  try {
    file = new Connection(dbPath, [])
    answer = file.get<{ integrity_check: string }>('PRAGMA integrity_check(1)')?.integrity_check
  } catch (error) {
    file?.close()
    throw damaged(explainFileError(error))
  }
  if (answer === 'ok') return file
  file.close()
  throw damaged(`فحص سلامة قاعدة البيانات غير سليم (${answer})`)
}

function readCompany(file: Connection, companyId: string): string {
  const company = file.get<{ name: string }>(
    "SELECT name FROM companies WHERE id = ? AND status = 'ACTIVE'",
    companyId,
  )
  if (!company) throw failure('المنشأة', 'لم يتم حفظ سجل المنشأة بنجاح أو أن حالتها غير نشطة.')
  return company.name
}

function checkAdministrator(file: Connection, { companyId, userId, plainPassword }: WrittenSetup): void {
  const user = file.get<{ password_hash: string | null }>(
    "SELECT password_hash FROM users WHERE id = ? AND company_id = ? AND status = 'ACTIVE'",
    userId,
    companyId,
  )
  if (!user) throw failure('المستخدم', 'لم يتم حفظ حساب مدير المنشأة بنجاح.')
  if (!user.password_hash?.includes(':')) throw failure('الأمان', 'تشفير كلمة المرور غير صالح.')
  if (plainPassword && !verifyPassword(plainPassword, user.password_hash))
    throw failure('الأمان', 'فشل التحقق من صحة كلمة المرور المشفرة.')
  const role = file.get(
    `SELECT 1 FROM user_roles held JOIN roles ON roles.id = held.role_id
     WHERE held.user_id = ? AND roles.code = 'COMPANY_ADMIN'`,
    userId,
  )
  if (!role) throw failure('الصلاحيات', 'لم يتم تعيين دور مدير الشركة (COMPANY_ADMIN) للمسؤول.')
}

function countAccounts(file: Connection, companyId: string): number {
  const { count } = file.get<{ count: number }>(
    'SELECT COUNT(*) AS count FROM accounts WHERE company_id = ?',
    companyId,
  ) ?? { count: 0 }
  if (count < MIN_ACCOUNTS) throw failure('الحسابات', `دليل الحسابات غير مكتمل (${count} حساباً فقط).`)
  return count
}
