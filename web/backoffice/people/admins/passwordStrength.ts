import { temporaryPasswordFault } from '../../../../core/commands/commands.ts'
import type { Strength } from '../../frame/index.ts'

/** Rates how hard a password is to guess. One that the server would refuse is weak, however long it is. */
export function passwordStrength(password: string): Strength {
  if (!password) return { percent: 0, label: 'أدخل كلمة المرور', tone: 'soft' }
  const hasLetterAndDigit = temporaryPasswordFault(password.padEnd(8)) === undefined
  const percent =
    (password.length >= 8 ? 25 : 0) +
    (password.length >= 12 ? 25 : 0) +
    (hasLetterAndDigit ? 30 : 0) +
    (/[^a-z\d\u0600-\u06FF]/i.test(password) ? 20 : 0)
  if (temporaryPasswordFault(password))
    return { percent, label: 'ضعيفة (يلزم 8+ حروف وأرقام)', tone: 'danger' }
  return percent < 70
    ? { percent, label: 'متوسطة', tone: 'warning' }
    : { percent, label: 'قوية وآمنة', tone: 'success' }
}
