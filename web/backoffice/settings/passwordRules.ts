import type { Strength } from '../frame/index.ts'

const MIN_LENGTH = 8
const STRONG_LENGTH = 12

/** For information only: the server decides which passwords it accepts. */
export function checkPasswordStrength(password: string): Strength {
  if (!password)
    return { percent: 0, label: 'مقياس القوة: 8 خانات كحد أدنى، مزيج من أحرف وأرقام.', tone: 'soft' }
  const merits = [
    password.length >= MIN_LENGTH,
    password.length >= STRONG_LENGTH,
    /[A-Z]/.test(password) && /[a-z]/.test(password),
    /\d/.test(password),
    /[^A-Za-z\d]/.test(password),
  ]
  const score = merits.filter(Boolean).length
  if (score < 3)
    return { percent: 33, label: 'قوة كلمة المرور: ضعيفة (يرجى إضافة أرقام ورموز)', tone: 'danger' }
  if (score === 3) return { percent: 66, label: 'قوة كلمة المرور: متوسطة وجيدة', tone: 'warning' }
  return { percent: 100, label: 'قوة كلمة المرور: قوية وممتازة', tone: 'success' }
}

export interface Passwords {
  currentPassword: string
  newPassword: string
  confirmPassword: string
}

/** The fault in a new password, found before the request is sent. Blanks around a password do not count. */
export function passwordFault({
  currentPassword,
  newPassword,
  confirmPassword,
}: Passwords): string | undefined {
  if (!currentPassword || !newPassword || !confirmPassword) return 'يرجى ملء كافة حقول كلمة المرور.'
  const wanted = newPassword.trim()
  if (wanted !== confirmPassword.trim()) return 'كلمة المرور الجديدة وتأكيدها غير متطابقين.'
  if (wanted.length < MIN_LENGTH) return 'كلمة المرور الجديدة يجب أن تتكون من 8 خانات على الأقل.'
  if (wanted === currentPassword.trim())
    return 'كلمة المرور الجديدة يجب أن تكون مختلفة عن كلمة المرور الحالية.'
  return undefined
}
