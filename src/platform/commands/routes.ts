import { textOf } from '../../../core/text.ts'
import type { Ctx } from '../../http/context.ts'
import { endpoint } from '../../http/endpoint.ts'
import { NO_CACHE } from '../../http/files.ts'
import { requireAuth, requireCompanyAdmin } from '../../http/guards.ts'
import { Refusal } from '../../http/refusal.ts'
import { route } from '../../http/routes.ts'
import { confirmLocalDeletion, deletionNoticeFor } from './deletions.ts'
import { acknowledgeCommandExecution, getPendingCommandsForDevice, recordContact } from './delivery.ts'
import { workstationKeys } from './keys.ts'
import { getSyncPayload } from './metadata.ts'

/** The path with and without the version number that workstations may put before it. */
const withVersion = (path: string): string[] => [path, `v1/${path}`]

/**
 * The central server's routes for workstations. Commands are signed, so workstations fetch them without a
 * session.
 */
export const commandRoutes = [
  route(
    'GET',
    withVersion('license/commands/pending'),
    [],
    endpoint(getPendingCommands, { message: 'تم جلب الأوامر المعلقة بنجاح.' }),
  ),
  route(
    'POST',
    withVersion('license/commands/ack'),
    [],
    endpoint(({ body }) => acknowledgeCommandExecution(body), { message: ({ message }) => message }),
  ),
  route('GET', withVersion('license/commands/keys'), requireCompanyAdmin, endpoint(getKeys)),
  route(
    'POST',
    'license/confirm-local-deletion',
    [],
    endpoint(({ body, ipAddress }) => confirmLocalDeletion({ ...body, clientIp: ipAddress }), {
      message: ({ message }) => message,
    }),
  ),
  route(
    'GET',
    ['v1/sync/metadata', 'sync/metadata'],
    requireAuth,
    endpoint(getMetadata, { message: 'Metadata synchronized successfully.' }),
  ),
]

function getPendingCommands({ query, req, ipAddress }: Ctx) {
  const companyId = textOf(query.companyId)
  if (!companyId) throw new Refusal('معرف الشركة مطلوب.')
  const deviceFingerprint = textOf(query.deviceFingerprint)
  const proof = req.headers['x-workstation-proof']
  recordContact({
    companyId,
    deviceFingerprint,
    deviceName: textOf(query.deviceName),
    address: ipAddress,
    proof,
  })
  const notice = deletionNoticeFor(companyId, deviceFingerprint)
  return notice ? { commands: [], ...notice } : { commands: getPendingCommandsForDevice(companyId) }
}

/** A workstation fetches its keys when an administrator of the company signs in there. */
function getKeys({ companyId, res }: Ctx) {
  res.setHeaders(new Map(Object.entries(NO_CACHE)))
  return workstationKeys(companyId)
}

function getMetadata({ user, query, req, res }: Ctx) {
  const answer = getSyncPayload({
    callerUser: user,
    requestedCompanyId: textOf(query.companyId) || textOf(req.headers['x-company-id']),
    ifNoneMatch: req.headers['if-none-match'] || query.version,
  })
  res.setHeader('ETag', `"${answer.versionHash}"`)
  res.setHeader('Cache-Control', 'no-cache, must-revalidate')
  if (answer.notModified) res.writeHead(304).end()
  return answer
}
