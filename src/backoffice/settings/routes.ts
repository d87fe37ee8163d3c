import type { Ctx } from '../../http/context.ts'
import { isEncrypted } from '../../http/origin.ts'
import type { Route } from '../../http/routes.ts'
import { officeRoute } from '../frame.ts'
import { setCookies } from '../session/cookies.ts'
import { downloadBackup, restoreBackup, triggerManualBackup } from './backups.ts'
import { getKeptBackups } from './latestBackup.ts'
import { changePassword } from './password.ts'
import { getSettings } from './payload.ts'
import { updateProfile } from './profile.ts'
import { getActiveSessions, revokeOtherSessions, revokeSession } from './sessions.ts'
import { saveSettings } from './values.ts'

/** Admits only the primary administrator; others are refused with this message. */
const forPrimaryOnly = (denied: string) =>
  ({ primaryOnly: true, denied: `Access Denied: ${denied}` }) as const

const messageOf = ({ message }: { message: string }) => message

export const settingsRoutes: Route[] = [
  officeRoute('GET', 'settings', {
    ...forPrimaryOnly('إعدادات وأمان المنظومة مقتصرة حصرياً على المسؤول العام الرئيسي.'),
    run: getSettings,
  }),
  officeRoute('PUT', 'settings/profile', {
    ...forPrimaryOnly('تعديل بيانات الحساب مقتصر حصرياً على المسؤول العام الرئيسي.'),
    run: updateProfile,
    message: 'تم تحديث الملف التعريفي للمسؤول العام بنجاح.',
  }),
  officeRoute('POST', 'settings/change-password', {
    ...forPrimaryOnly('تغيير كلمة المرور مقتصر حصرياً على المسؤول العام الرئيسي.'),
    run: changePasswordAndSignOut,
    message: messageOf,
  }),
  officeRoute('PUT', 'settings/security', {
    ...forPrimaryOnly('تعديل إعدادات الأمان مقتصر حصرياً على المسؤول العام الرئيسي.'),
    run: (ctx) => saveSettings(ctx, 'security'),
    message: 'تم حفظ إعدادات أمان الجلسات بنجاح.',
  }),
  officeRoute('PUT', 'settings/preferences', {
    ...forPrimaryOnly('تعديل تفضيلات اللوحة مقتصر حصرياً على المسؤول العام الرئيسي.'),
    run: (ctx) => saveSettings(ctx, 'dashboard'),
    message: 'تم حفظ تفضيلات لوحة التحكم بنجاح.',
  }),
  officeRoute('PUT', 'settings/system', {
    ...forPrimaryOnly('تعديل إعدادات النظام مقتصر حصرياً على المسؤول العام الرئيسي.'),
    run: (ctx) => saveSettings(ctx, 'system'),
    message: 'تم حفظ إعدادات النظام وتوقيت العرض بنجاح.',
  }),

  officeRoute('GET', 'settings/sessions', {
    ...forPrimaryOnly('استعراض الجلسات مقتصر حصرياً على المسؤول العام الرئيسي.'),
    run: (ctx) => ({ sessions: getActiveSessions(ctx) }),
  }),
  officeRoute('POST', 'settings/sessions/revoke-others', {
    ...forPrimaryOnly('إنهاء الجلسات مقتصر حصرياً على المسؤول العام الرئيسي.'),
    run: revokeOtherSessions,
    message: messageOf,
  }),
  officeRoute('DELETE', 'settings/sessions/:id', {
    ...forPrimaryOnly('إنهاء الجلسات مقتصر حصرياً على المسؤول العام الرئيسي.'),
    run: revokeSession,
    message: messageOf,
  }),

  officeRoute('GET', 'settings/backups', {
    ...forPrimaryOnly('استعراض النسخ الاحتياطية مقتصر حصرياً على المسؤول العام الرئيسي.'),
    run: getKeptBackups,
  }),
  officeRoute('POST', 'settings/backup', {
    ...forPrimaryOnly('إنشاء نسخ احتياطية مقتصر حصرياً على المسؤول العام الرئيسي.'),
    run: triggerManualBackup,
    message: messageOf,
    onWholeFile: true,
  }),
  officeRoute('GET', 'settings/backup/download/:id', {
    ...forPrimaryOnly('تنزيل النسخ الاحتياطية مقتصر حصرياً على المسؤول العام الرئيسي.'),
    run: downloadBackup,
  }),
  officeRoute('POST', 'settings/restore', {
    ...forPrimaryOnly('استعادة النسخ الاحتياطية مقتصرة حصرياً على المسؤول العام الرئيسي.'),
    run: restoreBackup,
    message: messageOf,
    onWholeFile: true,
  }),
]

/** The change ends all sessions of the account, so the browser's session cookies are cleared as well. */
async function changePasswordAndSignOut(ctx: Ctx) {
  const change = await changePassword(ctx)
  setCookies(ctx, '', { maxAge: 0, secure: isEncrypted(ctx.req) })
  return change
}
