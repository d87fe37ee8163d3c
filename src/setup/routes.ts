/**
 * The ways to make a server work for a company: `firstRun.ts` creates one in a folder, `resume.ts` continues with
 * the company that the server already has, and `reopen.ts` opens one that lies in another folder. `signUp.ts` adds
 * a company to a running server, without a folder of its own.
 */
import { sendSession } from '../access/answers.ts'
import { allowSetupCaller, maySetUp, requireInstallationAdmin } from '../access/installation.ts'
import { isMailConfigured } from '../access/mail.ts'
import { db } from '../db/connections.ts'
import { validateTargetDirectory } from '../db/dataFolder.ts'
import { checkIntegrity } from '../db/integrity.ts'
import { getStorageDetails } from '../db/storageReport.ts'
import type { Ctx } from '../http/context.ts'
import { endpoint } from '../http/endpoint.ts'
import { sendSuccess } from '../http/envelope.ts'
import { requireAuth } from '../http/guards.ts'
import { Refusal } from '../http/refusal.ts'
import { route } from '../http/routes.ts'
import { companyToOpen, examineFolder } from './existingCompany.ts'
import { completeFirstRun } from './firstRun.ts'
import { lastUsedFolder } from './lastUsedFolder.ts'
import { reopenCompany } from './reopen.ts'
import { type Caller, recordOf } from './requests.ts'
import { resumeExistingSetup } from './resume.ts'
import { registerTenantInBackground } from './signUp.ts'
import { getSetupStatus } from './status.ts'
import type { SetupOffer, ValidDirectory } from './types.ts'

export const setupRoutes = [
  route('GET', 'setup/status', [], endpoint(getOffer)),
  route(
    'GET',
    'setup/existing-folder',
    allowSetupCaller,
    endpoint(() => ({ folder: lastUsedFolder() ?? null })),
  ),
  route('POST', 'setup/validate-directory', allowSetupCaller, endpoint(validateDirectory)),
  route('POST', 'setup/first-run', allowSetupCaller, endpoint(setUp, { onWholeFile: true })),
  route('POST', 'setup/resume', allowSetupCaller, endpoint(resume, { onWholeFile: true })),
  route(
    'GET',
    'storage/config',
    [requireAuth, requireInstallationAdmin],
    endpoint(async ({ query }) => {
      // Checking the file of a large company takes half a minute, so pages first ask for everything else.
      const integrityStatus = query.integrity === 'later' ? '' : await checkIntegrity()
      return getStorageDetails({ path: db.getActivePath(), integrityStatus })
    }),
  ),
  route('POST', 'auth/register', [], endpoint(register)),
]

function getOffer(ctx: Ctx): SetupOffer {
  const { defaultDataDir, suggestedNewDataDir, currentDataDir, storageDetails, ...publicStatus } =
    getSetupStatus()
  const folders = { defaultDataDir, suggestedNewDataDir, currentDataDir, storageDetails }
  const isOffered = maySetUp(ctx)
  return { ...publicStatus, ...(isOffered && folders), maySetUp: isOffered, sendsMail: isMailConfigured() }
}

function validateDirectory({ body }: Ctx): ValidDirectory {
  if (!body.path) throw new Refusal('يرجى تحديد مسار مجلد التخزين.')
  if (body.toOpen === true) {
    const { folder, company } = companyToOpen(body.path)
    return { valid: true, normalizedPath: folder, company: { name: company.name } }
  }
  const check = validateTargetDirectory(body.path)
  if (!check.valid) throw new Refusal(check.error)
  return examineFolder(check.normalizedPath)
}

function setUp(ctx: Ctx): void {
  const { res, body } = ctx
  if (body.resumeExisting === true || body.action === 'resume') {
    const resumed = resumeExistingSetup(body, callerOf(ctx), 400)
    sendSuccess(res, resumed, resumed.message)
    return
  }
  const data = completeFirstRun(body, callerOf(ctx))
  sendSession(ctx, data.token, { days: 30, status: 201, message: data.message, data })
}

function resume(ctx: Ctx): void {
  const run = recordOf(ctx.body.storage).dataPath ? reopenCompany : resumeExistingSetup
  const data = run(ctx.body, callerOf(ctx))
  sendSession(ctx, data.token, { days: 30, message: data.message, data })
}

async function register(ctx: Ctx): Promise<void> {
  const { body, ipAddress, userAgent, clientTimezone } = ctx
  const sent = { ...body, timezone: body.timezone || clientTimezone }
  const data = await registerTenantInBackground(sent, { ipAddress, userAgent })
  sendSession(ctx, data.token, { days: 1, status: 201, message: 'Company registered successfully.', data })
}

const callerOf = ({ req, ipAddress }: Ctx): Caller => ({
  ipAddress,
  userAgent: req.headers['user-agent'] ?? 'QORVELIUM Desktop Application',
})
