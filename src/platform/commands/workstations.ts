/** The workstations that are in contact with the central server. */
import { storedNow } from '../../../core/dates.ts'
import { centralDb } from '../../db/connections.ts'

export interface CompanyWorkstation {
  company_id: string
  device_fingerprint: string
  device_name: string | null
  last_ip: string | null
  is_active: number
  last_contact_at: string
}

/** Workstations ask every few seconds, but their contact is stored only once in this time. */
const CONTACT_INTERVAL = '-1 minute'

export function updateLastContact(
  companyId: string,
  fingerprint: string,
  address: string,
  name: string | null,
): void {
  const isFresh = centralDb.get(
    `SELECT 1 FROM company_workstations
     WHERE company_id = ? AND device_fingerprint = ? AND last_contact_at > datetime('now', ?)`,
    companyId,
    fingerprint,
    CONTACT_INTERVAL,
  )
  if (isFresh) return
  // Selecting from `companies` adds nothing if the company does not exist.
  centralDb.run(
    `INSERT INTO company_workstations (company_id, device_fingerprint, device_name, last_ip, last_contact_at)
     SELECT id, ?, ?, ?, ? FROM companies WHERE id = ?
     ON CONFLICT (company_id, device_fingerprint) DO UPDATE SET device_name = excluded.device_name,
       last_ip = excluded.last_ip, last_contact_at = excluded.last_contact_at`,
    fingerprint,
    name,
    address,
    storedNow(),
    companyId,
  )
}

export function workstationsOf(companyId: string): CompanyWorkstation[] {
  return centralDb.all(
    'SELECT * FROM company_workstations WHERE company_id = ? ORDER BY last_contact_at DESC',
    companyId,
  )
}

/** The workstation with the latest contact, if that was within the last five minutes. */
export function onlineWorkstation(companyId: string): CompanyWorkstation | undefined {
  return centralDb.get(
    `SELECT * FROM company_workstations
     WHERE company_id = ? AND is_active = 1 AND last_contact_at >= datetime('now', '-5 minutes')
     ORDER BY last_contact_at DESC LIMIT 1`,
    companyId,
  )
}

/** Whether the workstation is known, but only to other companies. */
export function belongsToOtherCompany(companyId: string, fingerprint: string): boolean {
  const owners = centralDb.all<{ company_id: string }>(
    'SELECT company_id FROM company_workstations WHERE device_fingerprint = ?',
    fingerprint,
  )
  return owners.length > 0 && !owners.some(({ company_id }) => company_id === companyId)
}
