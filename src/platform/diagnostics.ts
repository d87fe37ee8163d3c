import { nowUtc } from '../../core/dates.ts'
import type { SessionUser } from '../access/types.ts'
import { db } from '../db/connections.ts'
import { checkIntegrity } from '../db/integrity.ts'
import { getAuthoritativeContact, getPublicContact } from './contact.ts'

/**
 * What a user can send to technical support. It describes the installation; of the company it has only the
 * number of records, but no names, amounts, paths or secrets.
 */
export async function getSanitizedDiagnostics({ company_id, roles }: SessionUser) {
  const contact = company_id ? getAuthoritativeContact(company_id) : getPublicContact()
  return {
    application: {
      name: 'VUVIDAZUR AZE',
      edition: 'Enterprise Desktop & Local Data Edition',
      version: '1.0.0',
      releaseDate: '2026-10',
      storageModel: 'Desktop-Only Local SQLite Database',
    },
    environment: {
      platform: process.platform,
      arch: process.arch,
      runtimeVersion: process.version,
      databaseEngine: 'SQLite 3 (WAL mode)',
      databaseIntegrity: await databaseIntegrity(),
      localPort: process.env.PORT || 3000,
      operatingMode: 'SECURE_OFFLINE_LOCAL_DATA',
    },
    tenant: {
      companyId: company_id ? `${company_id.slice(0, 8)}...` : 'N/A',
      userRole: roles[0]?.name ?? 'User',
      recordSummary: company_id ? recordSummary(company_id) : null,
    },
    supportContact: {
      company: contact.companyName,
      location: contact.location,
      phone: contact.phone,
      email: contact.email,
      supportHours: contact.supportHours,
      website: contact.website,
    },
    generatedAt: nowUtc(),
  }
}

async function databaseIntegrity(): Promise<'HEALTHY' | 'WARNING' | 'UNKNOWN'> {
  const found = await checkIntegrity()
  if (found === 'ok') return 'HEALTHY'
  return found.startsWith('error:') ? 'UNKNOWN' : 'WARNING'
}

function recordSummary(companyId: string) {
  const count = (table: 'products' | 'sales_invoices' | 'users') =>
    db.get<{ count: number }>(`SELECT COUNT(*) AS count FROM ${table} WHERE company_id = ?`, companyId)
      ?.count ?? 0
  return { products: count('products'), invoices: count('sales_invoices'), users: count('users') }
}
