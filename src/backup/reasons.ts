/** Why the disk or the database engine has refused something, in words for whoever can do something about it. */
export function reasonOf(error: unknown): string {
  const { code, message } = error as NodeJS.ErrnoException
  return code === 'ENOSPC' || code === 'SQLITE_FULL'
    ? 'لا توجد مساحة كافية على القرص، يرجى إخلاء مساحة ثم إعادة المحاولة'
    : message
}
