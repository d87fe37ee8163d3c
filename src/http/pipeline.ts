import { getLocalDateString, mapToIanaTimezone } from '../../core/dates.ts'
import { textOf } from '../../core/text.ts'
import { withApproval } from '../access/approval.ts'
import { authenticate } from '../access/authenticate.ts'
import type { Company } from '../access/types.ts'
import { db } from '../db/connections.ts'
import type { Ctx } from './context.ts'
import { sendNotFound } from './envelope.ts'
import { runScheduled } from './requestScheduling.ts'
import { dispatch, type Section } from './routes.ts'

/** What the client has sent about its clock. Empty texts if it sent nothing. */
interface ClientTime {
  zone: string
  deviceTime: string
  date: string
}

/** Handles one API request: determines date and session, then runs the first matching route. */
export async function handleApiRequest(sections: readonly Section[], ctx: Ctx): Promise<void> {
  const sent: ClientTime = {
    zone: sentValue(ctx, 'X-Client-Timezone', 'clientTimezone'),
    deviceTime: sentValue(ctx, 'X-Client-Device-Time', 'clientDeviceTime'),
    date: sentValue(ctx, 'X-Client-Local-Date', 'clientLocalDate'),
  }
  if (!/^\d{4}-\d{2}-\d{2}$/.test(sent.date)) sent.date = ''
  const identifyCaller = () => {
    useClientTime(ctx, sent)
    authenticate(ctx)
    useCompanyTime(ctx, sent)
  }
  identifyCaller()
  if (await runScheduled(ctx, () => withApproval(ctx, () => dispatch(sections, ctx)), identifyCaller)) return
  sendNotFound(ctx.res, `API route [${ctx.method} ${ctx.path}] not found.`)
}

/** Not every client can set headers, so query and body may carry the same values. */
function sentValue({ req, query, body }: Ctx, header: string, member: string): string {
  return [req.headers[header.toLowerCase()], query[member], body[member]].map(textOf).find(Boolean) ?? ''
}

function useClientTime(ctx: Ctx, sent: ClientTime): void {
  if (sent.zone) ctx.clientTimezone = mapToIanaTimezone(sent.zone) ?? sent.zone
  ctx.clientDeviceTime = sent.deviceTime || null
  ctx.clientLocalDate =
    sent.date || getLocalDateString(new Date(), sent.zone ? ctx.clientTimezone : undefined)
}

/** For a company's users, the company's time zone determines the date. */
function useCompanyTime(ctx: Ctx, sent: ClientTime): void {
  const { session } = ctx
  if (!session?.user.company_id) return
  const local = db.get<{ timezone: string | null; currency: string | null; country: string | null }>(
    'SELECT timezone, currency, country FROM companies WHERE id = ?',
    session.user.company_id,
  )
  if (!local) return
  session.company = { ...session.company, ...local } as Company
  if (!local.timezone) return

  const clientZone = sent.zone && ctx.clientTimezone
  ctx.clientTimezone = mapToIanaTimezone(local.timezone) ?? local.timezone
  if (sent.date && clientZone === ctx.clientTimezone) return
  ctx.clientLocalDate = getLocalDateString(new Date(), ctx.clientTimezone)
}
