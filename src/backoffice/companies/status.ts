import { textOf } from '../../../core/text.ts'
import { hasData } from '../../access/companies.ts'
import { endSessions } from '../../access/sessions.ts'
import { centralDb, hasOwnPlatformFile, onBothFiles } from '../../db/connections.ts'
import { updateRow } from '../../db/rows.ts'
import type { Ctx } from '../../http/context.ts'
import { closeInvalidStreams } from '../../http/events.ts'
import { Refusal } from '../../http/refusal.ts'
import { auditAdministratorAction } from '../frame.ts'
import type { AdminKey } from '../keys.ts'
import { reconcileStaleTombstones } from './deletion/records.ts'
import { requireCompany } from './reading.ts'

/** The statuses that administrators can set, each with its action in the audit log. */
const AUDIT_ACTIONS = {
  ACTIVE: 'COMPANY_ACTIVATED',
  SUSPENDED: 'COMPANY_SUSPENDED',
  DISABLED: 'COMPANY_DISABLED',
  ARCHIVED: 'COMPANY_ARCHIVED',
}

type Status = keyof typeof AUDIT_ACTIONS

/** Statuses that sign out all users of the company. */
const STATUSES_ENDING_SESSIONS: readonly Status[] = ['SUSPENDED', 'DISABLED']

export interface StatusChange {
  success: true
  companyId: string
  companyName: string
  status: Status
  reason?: string
}

export const keysForStatus = ({ body }: Ctx): AdminKey[] => [
  body.status === 'SUSPENDED' ? 'companies:suspend' : 'companies:reactivate',
]

export function statusMessage({ status }: StatusChange): string {
  if (status === 'SUSPENDED') return 'تم إيقاف حساب الشركة بنجاح.'
  if (status === 'ACTIVE') return 'تم تفعيل حساب الشركة بنجاح.'
  return `تم تحديث حالة الشركة إلى ${status}.`
}

/** Changes only the status of a company. Its books and user accounts stay as they are. */
export function updateCompanyStatus(ctx: Ctx, id: string): StatusChange {
  const status = readStatus(ctx.body.status)
  const company = requireCompany(id)
  const reason = textOf(ctx.body.reason) || undefined
  if (status === 'SUSPENDED' && !reason) throw new Refusal('سبب إيقاف الشركة مطلوب لإتمام العملية.')

  const isPartlyDeleted =
    !hasOwnPlatformFile() && !centralDb.get('SELECT 1 FROM branches WHERE company_id = ?', id) && hasData(id)
  if (company.status === 'DELETED' && isPartlyDeleted)
    throw new Refusal(
      'حُذفت بعض سجلات هذه الشركة قبل أن يتوقف حذفها، فلا يمكن إعادة تفعيلها. أكمل حذفها، أو استعد النسخة الاحتياطية التي أُنشئت قبله.',
    )

  onBothFiles((file) => updateRow('companies', id, { status }, file), centralDb)
  if (company.status === 'DELETED') reconcileStaleTombstones()
  // Sessions end after the status is stored, so that users of the company cannot sign in again in between.
  if (STATUSES_ENDING_SESSIONS.includes(status)) endSessions({ companyId: id })
  else closeInvalidStreams()
  auditAdministratorAction(ctx, {
    companyId: id,
    action: AUDIT_ACTIONS[status],
    entityType: 'Company',
    entityId: id,
    oldValues: { status: company.status },
    newValues: { status, reason },
  })
  return { success: true, companyId: id, companyName: company.name, status, reason }
}

function readStatus(status: unknown): Status {
  if (typeof status === 'string' && Object.hasOwn(AUDIT_ACTIONS, status)) return status as Status
  const all = Object.keys(AUDIT_ACTIONS).join(', ')
  throw new Refusal(`حالة غير صالحة. يجب أن تكون إحدى الحالات: ${all}`)
}
