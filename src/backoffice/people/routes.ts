import { textOf } from '../../../core/text.ts'
import { withNewHash } from '../../access/passwords.ts'
import type { Route } from '../../http/routes.ts'
import { officeRoute } from '../frame.ts'
import {
  changeAdminPassword,
  createAdmin,
  deleteAdmin,
  setAdminStatus,
  updateAdmin,
  updateAdminPermissions,
} from './administratorChanges.ts'
import { getAdminDetails, listAdmins } from './administrators.ts'
import { getPermissionCatalog } from './catalogue.ts'
import { getUserCredentials, listAllUsers } from './directory.ts'
import {
  assertBelowRateLimit,
  generateUserTemporaryPassword,
  getRemoteCommandStatus,
  queueRemoteCompanyUserPasswordReset,
} from './temporaryPasswords.ts'
import {
  assertNewPassword,
  createUser,
  resetUserPassword,
  updateUser,
  updateUserStatus,
} from './userChanges.ts'
import { getUserPermissions } from './userPermissions.ts'
import { userRoute } from './userRow.ts'

const administratorRoutes: Route[] = [
  officeRoute('GET', 'permission-catalog', { run: getPermissionCatalog }),
  officeRoute('GET', 'admins', {
    primaryOnly: true,
    denied: 'Access Denied: استعراض وإدارة المسؤولين مقتصرة حصرياً على المسؤول العام الرئيسي.',
    run: listAdmins,
  }),
  officeRoute('POST', 'admins', {
    primaryOnly: true,
    denied: 'Access Denied: إنشاء حسابات المسؤولين مقتصر حصرياً على المسؤول العام الرئيسي.',
    run: (ctx) => withNewHash(textOf(ctx.body.password), () => createAdmin(ctx)),
    message: 'تم إنشاء حساب المسؤول المفوض وتعيين الصلاحيات بنجاح.',
  }),
  officeRoute('PUT', 'admins/:id/permissions', {
    primaryOnly: true,
    denied: 'Access Denied: تعديل صلاحيات المسؤولين مقتصر حصرياً على المسؤول العام الرئيسي.',
    run: updateAdminPermissions,
    message: 'تم تحديث صلاحيات ونطاق وصول المسؤول بنجاح.',
  }),
  officeRoute(['PUT', 'POST'], 'admins/:id/status', {
    primaryOnly: true,
    denied: 'Access Denied: تغيير حالة المسؤولين مقتصر حصرياً على المسؤول العام الرئيسي.',
    run: setAdminStatus,
    message: ({ message }) => message,
  }),
  officeRoute('POST', ['admins/:id/change-password', 'admins/:id/password'], {
    primaryOnly: true,
    denied: 'Access Denied: تغيير كلمات مرور المسؤولين مقتصر حصرياً على المسؤول العام الرئيسي.',
    run: (ctx) => withNewHash(textOf(ctx.body.newPassword), () => changeAdminPassword(ctx)),
    message: ({ message }) => message,
  }),
  officeRoute('GET', 'admins/:id', {
    primaryOnly: true,
    denied: 'Access Denied: استعراض تفاصيل المسؤولين مقتصرة حصرياً على المسؤول العام الرئيسي.',
    run: ({ params }) => getAdminDetails(params.id),
  }),
  officeRoute('PUT', 'admins/:id', {
    primaryOnly: true,
    denied: 'Access Denied: تعديل بيانات المسؤولين مقتصر حصرياً على المسؤول العام الرئيسي.',
    run: (ctx) => withNewHash(textOf(ctx.body.password), () => updateAdmin(ctx)),
    message: 'تم تحديث بيانات المسؤول بنجاح.',
  }),
  officeRoute('DELETE', 'admins/:id', {
    primaryOnly: true,
    denied: 'Access Denied: حذف حسابات المسؤولين مقتصر حصرياً على المسؤول العام الرئيسي.',
    run: deleteAdmin,
    message: ({ message }) => message,
  }),
]

const CANNOT_VIEW = 'Access Denied: ليس لديك تصريح لاستعراض مستخدمي هذه الشركة.'
const CANNOT_EDIT = 'Access Denied: ليس لديك تصريح لتعديل مستخدمي هذه المنشأة.'
const CANNOT_MANAGE = 'Access Denied: ليس لديك تصريح لإدارة مستخدمي هذه المنشأة.'
const CANNOT_CHANGE_ADMIN_PASSWORD =
  'Access Denied: تغيير كلمات مرور المسؤولين مقتصر حصرياً على المسؤول العام الرئيسي.'

const userRoutes: Route[] = [
  officeRoute('GET', 'users', {
    keys: ['companies:view_users'],
    denied: 'Access Denied: ليس لديك صلاحية استعراض مستخدمي الشركات.',
    run: listAllUsers,
  }),
  officeRoute('POST', 'users', {
    keys: ['companies:edit', 'companies:manage_users'],
    denied: 'Access Denied: ليس لديك صلاحية إنشاء مستخدمين جدد.',
    company: {
      of: ({ body }) => textOf(body.company_id),
      denied: 'Access Denied: ليس لديك تصريح لإضافة مستخدمين لهذه المنشأة.',
    },
    run: (ctx) => withNewHash(ctx.body.password, () => createUser(ctx)),
    message: 'تم إنشاء حساب المستخدم بنجاح.',
  }),
  userRoute('GET', 'users/:id', {
    keys: ['companies:view_users'],
    denied: 'Access Denied: ليس لديك صلاحية استعراض تفاصيل المستخدمين.',
    noAccess: CANNOT_VIEW,
    run: (_, user) => user,
  }),
  userRoute('PUT', 'users/:id', {
    keys: ['companies:edit', 'companies:manage_users'],
    denied: 'Access Denied: ليس لديك صلاحية تعديل بيانات المستخدمين.',
    noAccess: CANNOT_EDIT,
    deniedForAdministrators: 'Access Denied: تعديل بيانات المسؤولين مقتصر حصرياً على المسؤول العام الرئيسي.',
    run: updateUser,
    message: 'تم تحديث بيانات المستخدم بنجاح.',
  }),
  userRoute('GET', 'users/:id/permissions', {
    keys: ['companies:view_users'],
    denied: 'Access Denied: ليس لديك صلاحية استعراض صلاحيات المستخدمين.',
    noAccess: CANNOT_VIEW,
    run: (_, user) => getUserPermissions(user),
  }),
  userRoute('PUT', 'users/:id/status', {
    keys: ['companies:edit'],
    denied: 'Access Denied: ليس لديك صلاحية تعديل حالة المستخدم.',
    noAccess: CANNOT_EDIT,
    deniedForAdministrators: 'Access Denied: تغيير حالة المسؤولين مقتصر حصرياً على المسؤول العام الرئيسي.',
    run: updateUserStatus,
    message: ({ status }) => `تم تحديث حالة المستخدم إلى ${status}.`,
  }),
  userRoute('POST', 'users/:id/reset-password', {
    keys: ['companies:edit', 'users:reset_password'],
    denied: 'Access Denied: ليس لديك صلاحية إعادة تعيين كلمة مرور المستخدم.',
    check: assertNewPassword,
    noAccess: CANNOT_MANAGE,
    deniedForAdministrators: CANNOT_CHANGE_ADMIN_PASSWORD,
    run: (ctx, user) => withNewHash(ctx.body.newPassword, () => resetUserPassword(ctx, user)),
    message: 'تمت إعادة تعيين كلمة مرور المستخدم بنجاح.',
  }),
  userRoute('GET', 'users/:id/credentials', {
    keys: ['companies:view_users'],
    denied: 'Access Denied: ليس لديك صلاحية استعراض بيانات دخول المستخدمين.',
    noAccess: CANNOT_VIEW,
    run: (_, user) => getUserCredentials(user),
  }),
  userRoute('POST', 'users/:id/generate-temp-password', {
    keys: ['companies:edit', 'users:reset_password', 'users:manage'],
    denied: 'Access Denied: ليس لديك صلاحية إنشاء كلمات مرور مؤقتة.',
    check: assertBelowRateLimit,
    noAccess: CANNOT_MANAGE,
    deniedForAdministrators: CANNOT_CHANGE_ADMIN_PASSWORD,
    run: generateUserTemporaryPassword,
    message: ({ message }) => message,
  }),
  officeRoute('POST', 'users/:id/remote-password-reset', {
    run: queueRemoteCompanyUserPasswordReset,
    message: ({ message }) => message,
  }),
  officeRoute('GET', 'remote-commands/:id', { run: getRemoteCommandStatus }),
]

export const peopleRoutes: Route[] = [...administratorRoutes, ...userRoutes]
