import { hostname } from 'node:os'
import { pairingCodeOf } from '../../core/pairing.ts'
import { getInstallation, type Installation } from '../access/installation.ts'
import { isSessionOpen } from '../access/sessions.ts'
import { type HostCompany, testConnection } from './connectionTest.ts'
import type { Ctx } from './context.ts'
import { endpoint } from './endpoint.ts'
import { getCompanyClientsCount, getTotalClientsCount, subscribe } from './events.ts'
import { requireAuth } from './guards.ts'
import { primaryLanAddress, reachableAddresses } from './lan.ts'
import { route } from './routes.ts'

/** The port on which this request arrived, which may differ from the configured one. */
const portOf = ({ req }: Ctx): number => req.socket.localPort as number

/** Routes by which workstations find their host and subscribe to its events. Most work without a session. */
export const networkRoutes = [
  route('GET', 'events/subscribe', requireAuth, ({ res, user, token }) =>
    subscribe(res, user.company_id, () => isSessionOpen(token)),
  ),
  route('GET', 'system/network-info', [], endpoint(getNetworkInfo, { message: 'بيانات الشبكة المحلية' })),
  route(
    'GET',
    ['lan/status', 'v1/lan/status'],
    [],
    endpoint(getStatus, { message: 'حالة الخادم الرئيسي والشبكة المحلية' }),
  ),
  route(
    'POST',
    ['lan/test-connection', 'v1/lan/test-connection'],
    [],
    endpoint(testConnection, { message: 'تم التحقق من هوية الخادم والمنشأة بنجاح.' }),
  ),
  route(
    'GET',
    ['lan/pairing-info', 'v1/lan/pairing-info'],
    [],
    endpoint(getPairingInfo, { message: 'بيانات الاقتران بالشبكة المحلية' }),
  ),
]

let readBackupStatus = (): unknown => null

/** Called by the backup module, which this module must not import. */
export function setBackupStatusReader(read: () => unknown): void {
  readBackupStatus = read
}

async function getStatus(ctx: Ctx) {
  const port = portOf(ctx)
  const address = await primaryLanAddress()
  const { isConfigured, company: known } = getInstallation()
  const company = isConfigured ? known : null
  return {
    isHost: true,
    hostname: hostname(),
    port,
    localAddresses: localAddresses(port),
    primaryLanAddress: primaryUrl(address, port),
    isConfigured,
    company: company && hostCompanyOf(company),
    connectedClientsCount: getTotalClientsCount(),
    backupStatus: backupStatus(),
    pairingToken: pairingCode(company, address, port),
  }
}

type Host = Installation['company']

function hostCompanyOf({ id, name, legal_name, email, currency, country }: NonNullable<Host>): HostCompany {
  return { id, name, legalName: legal_name, email, currency, country }
}

function backupStatus(): unknown {
  try {
    return readBackupStatus()
  } catch {
    return null
  }
}

async function getPairingInfo(ctx: Ctx) {
  const { company } = getInstallation()
  const port = portOf(ctx)
  const address = await primaryLanAddress()
  return {
    pairingToken: pairingCode(company, address, port),
    primaryUrl: primaryUrl(address, port),
    companyName: company?.name || 'VUVIDAZUR AZE Company',
  }
}

function getNetworkInfo(ctx: Ctx) {
  const { session } = ctx
  const port = portOf(ctx)
  return {
    hostname: hostname(),
    port,
    localAddresses: localAddresses(port),
    isLanReady: true,
    connectedWorkstations: getCompanyClientsCount(session?.user.company_id),
    totalConnectedClients: getTotalClientsCount(),
  }
}

const urlOf = (host: string, port: number): string => `http://${host}:${port}`

const localAddresses = (port: number) =>
  reachableAddresses().map(({ name, address }) => ({ interface: name, address, url: urlOf(address, port) }))

const primaryUrl = (address = 'localhost', port: number): string => urlOf(address, port)

function pairingCode(company: Host, address: string | undefined, port: number): string {
  return pairingCodeOf({
    host: address ?? '127.0.0.1',
    port,
    companyId: company?.id ?? null,
    companyName: company?.name ?? null,
    ts: Date.now(),
  })
}
