/** The report that a user copies into a message to technical support. */
import type { AuthoritativeContact } from '../../../../src/platform/contact.ts'
import type { getSanitizedDiagnostics } from '../../../../src/platform/diagnostics.ts'
import { formatSupportPhone } from './contact.ts'

type Sanitized = Awaited<ReturnType<typeof getSanitizedDiagnostics>>

/** The parts that the server has sent. Not every user may see all of them. */
export interface Diagnostics {
  application?: Partial<Sanitized['application']>
  environment?: Partial<Sanitized['environment']>
}

export type Contact = Partial<AuthoritativeContact>

interface Health {
  word: string
  tone: 'success' | 'warning'
}

const SOUND: Health = { word: 'سليمة', tone: 'success' }
const UNKNOWN: Health = { word: 'غير محدد', tone: 'warning' }
const HEALTH = new Map<string | undefined, Health>([
  ['HEALTHY', SOUND],
  ['ok', SOUND],
  ['WARNING', { word: 'تنبيه', tone: 'warning' }],
])

export interface SystemFacts {
  version: string
  health: Health
  engine: string
  storage: string
  port: string | number
}

/** Without an integrity check, the state of the database is unknown. */
export function systemFacts({ application = {}, environment = {} }: Diagnostics): SystemFacts {
  return {
    version: application.version ?? '1.0.0',
    health: HEALTH.get(environment.databaseIntegrity) ?? UNKNOWN,
    engine: environment.databaseEngine ?? 'SQLite 3 (WAL mode)',
    storage: 'قاعدة بيانات محلية',
    port: environment.localPort ?? 3000,
  }
}

export function generateDiagnosticReport(diagnostics?: Diagnostics | null, contact?: Contact | null): string {
  const { version, health, engine, storage, port } = systemFacts(diagnostics ?? {})
  const { companyName, supportPhone, phone, email } = contact ?? {}
  return [
    'تقرير الدعم الفني — VUVIDAZUR AZE',
    `إصدار البرنامج: ${version}`,
    `سلامة قاعدة البيانات: ${health.word}`,
    `محرك قاعدة البيانات: ${engine}`,
    `نموذج التخزين: ${storage}`,
    `المنفذ المحلي: ${port}`,
    companyName && `الشركة: ${companyName}`,
    `هاتف الدعم: ${formatSupportPhone(supportPhone || phone)}`,
    email && `البريد الإلكتروني: ${email}`,
  ]
    .filter(Boolean)
    .join('\n')
}
