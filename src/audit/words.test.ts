import assert from 'node:assert/strict'
import { globSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { translateAction, translateEntity, translateField } from '../../core/audit/vocabulary.ts'
import { VIEW_KEYS } from '../company/auditLog.ts'
import { platformInquiriesDb } from '../db/central.ts'
import { db } from '../db/connections.ts'

const SOURCES = globSync('src/**/*.ts', {
  cwd: join(import.meta.dirname, '../..'),
  exclude: ['**/*.test.ts', '**/*.bench.ts', 'src/db/**'],
}).map((file) => readFileSync(join(import.meta.dirname, '../..', file), 'utf8'))

/** All quoted words in the sources that match the pattern. */
const written = (pattern: RegExp): string[] => [
  ...new Set(SOURCES.flatMap((source) => [...source.matchAll(pattern)].map(([, word = '']) => word))),
]

/** The types of record in the audit trail of companies. Production passes them as an argument. */
const RECORD_TYPES = written(/\b(?:entity(?:Type)?: |recordEvent\(ctx, [\w']+, )'(\w+)'/g)

const hasLatin = (text: string): boolean => /[A-Za-z]/.test(text)

test('every recorded action and record type has an Arabic name', () => {
  const acts = written(
    /'((?:CREATE|ADD|UPDATE|EDIT|DELETE|REMOVE|POST|VOID|CANCEL|APPROVE|REJECT|REVERSE|SET|CLOSE|REOPEN|LOCK|GENERATE|MERGE|ACTIVATE|DEACTIVATE|ARCHIVE|TRANSFER|RESET|UPSERT)_[A-Z_]+)'/g,
  )
  const named = written(/\baction: '([A-Z_]+)'/g)
  assert.ok(acts.includes('CREATE_FISCAL_YEAR') && named.includes('UNAUTHORIZED_ATTEMPT'))
  assert.deepEqual(
    [...acts, ...named].filter((act) => hasLatin(translateAction(act))),
    [],
  )
  assert.deepEqual(
    RECORD_TYPES.filter((type) => hasLatin(translateEntity(type))),
    [],
  )
})

test('users see the last actions on every type of record, except on wages and what administrators do', () => {
  const wages =
    'AdvanceInstallment EmployeeAdvance EmployeeSalaryComponent PayrollRecord PayrollRun SalaryComponent'
  const administration = `Backup Branch Company CompanyData CompanySettings CustomerInquiry DashboardPreferences
    EtaSettings PermissionCheck Role SecurityConfiguration Session SuperAdminUser SystemConfiguration User
    UserDashboardPreferences UserMenuPreferences database`
  const hidden = `${wages} ${administration}`.split(/\s+/)
  assert.deepEqual(RECORD_TYPES.filter((type) => !(type in VIEW_KEYS)).sort(), hidden.sort())
})

test('every column has an Arabic name', () => {
  const columns = [db, platformInquiriesDb].flatMap((file) =>
    file.all<{ name: string }>(
      `SELECT DISTINCT column.name FROM sqlite_schema JOIN pragma_table_info(sqlite_schema.name) AS column
       WHERE sqlite_schema.type = 'table'`,
    ),
  )
  assert.ok(columns.length > 500)
  const unnamed = columns.filter(
    ({ name }) => translateField(name) === translateField('a field that nobody has'),
  )
  assert.deepEqual(unnamed, [])
})
