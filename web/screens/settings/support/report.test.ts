import assert from 'node:assert/strict'
import { it } from 'node:test'
import { AUTHORITATIVE_CONTACT_DEFAULTS as DEFAULTS } from '../../../../core/contact.ts'
import { formatSupportPhone, webLink } from './contact.ts'
import { generateDiagnosticReport, systemFacts } from './report.ts'

it('reports the state of the database only if a check has found it', () => {
  const health = (databaseIntegrity?: string) =>
    systemFacts({ environment: { databaseIntegrity } as never }).health.word
  assert.deepEqual(['HEALTHY', 'ok', 'WARNING', 'UNKNOWN', 'constructor', undefined].map(health), [
    'سليمة',
    'سليمة',
    'تنبيه',
    'غير محدد',
    'غير محدد',
    'غير محدد',
  ])
  const lines = generateDiagnosticReport(null, { phone: '100' }).split('\n')
  assert.deepEqual(
    [lines.length, lines[2], lines[6]],
    [7, 'سلامة قاعدة البيانات: غير محدد', 'هاتف الدعم: +100'],
  )
  const full = { companyName: 'النيل', email: 'a@b.eg', phone: '1', supportPhone: '2+' }
  assert.deepEqual(generateDiagnosticReport({}, full).split('\n').slice(6), [
    'الشركة: النيل',
    'هاتف الدعم: +2',
    'البريد الإلكتروني: a@b.eg',
  ])
})

it('puts the plus sign in front of phone numbers', () => {
  assert.deepEqual(['+20 100', '20 100+', ' 0100 ', ''].map(formatSupportPhone), [
    '+20 100',
    '+20 100',
    '+0100',
    DEFAULTS.supportPhone,
  ])
})

it('turns only http and https addresses into links', () => {
  for (const address of [
    'javascript:alert(1)',
    ' javascript:alert(1)//https://a',
    'data:text/html,x',
    'nile.eg',
  ])
    assert.doesNotMatch(String(webLink(address)), /<a/)
  assert.match(
    String(webLink('https://nile.eg/"x')),
    /href="https:\/\/nile\.eg\/&quot;x" target="_blank" rel="noopener"/,
  )
})
