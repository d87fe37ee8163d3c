import { normalizeLogin, textOf } from '../../../core/text.ts'
import { updateRow } from '../../db/rows.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import { auditAdministratorAction } from '../frame.ts'
import { changeAccount, isTaken } from '../people/accounts.ts'

type Profile = Readonly<Record<'name' | 'username' | 'email' | 'phone', string>>

export function updateProfile(ctx: Ctx): Profile & { id: string } {
  const { id, name, username, email, phone } = ctx.user
  const profile = profileIn(ctx.body)
  if (isTaken('username', profile.username, id))
    throw new Refusal('اسم المستخدم هذا مستخدم بالفعل من قبل حساب آخر.', { status: 409 })
  if (isTaken('email', profile.email, id))
    throw new Refusal('البريد الإلكتروني هذا مستخدم بالفعل من قبل حساب آخر.', { status: 409 })

  changeAccount((file) => updateRow('users', id, profile, file))
  auditAdministratorAction(ctx, {
    action: 'SUPER_ADMIN_PROFILE_UPDATE',
    module: 'SETTINGS',
    entityType: 'SuperAdminUser',
    entityId: id,
    oldValues: { name, username, email, phone },
    newValues: profile,
  })
  return { id, ...profile }
}

function profileIn({ name, username, email, phone }: Ctx['body']): Profile {
  if ([name, username, email, phone].some((value) => (value ?? '') !== '' && typeof value !== 'string'))
    throw new Refusal('يجب أن تكون بيانات الحساب نصوصاً.')
  const profile = {
    name: textOf(name),
    username: normalizeLogin(username),
    email: normalizeLogin(email),
    phone: textOf(phone),
  }
  if (profile.name.length < 2) throw new Refusal('الاسم الكامل مطلوب ويجب ألا يقل عن حرفين.')
  if (profile.username.length < 3) throw new Refusal('اسم المستخدم مطلوب ويجب أن يتكون من 3 أحرف على الأقل.')
  if (!/^[a-z\d_.-]+$/.test(profile.username))
    throw new Refusal('اسم المستخدم يجب أن يحتوي على أحرف إنجليزية وأرقام وعلامات (_) فقط.')
  if (!profile.email.includes('@') || !profile.email.includes('.'))
    throw new Refusal('البريد الإلكتروني المدخل غير صالح.')
  return profile
}
