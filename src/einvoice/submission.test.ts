import assert from 'node:assert/strict'
import { before, beforeEach, describe, it } from 'node:test'
import { setImmediate } from 'node:timers/promises'
import { separateFiles } from '../../tests/files.ts'
import { ADMIN, COMPANY, ctxOf, OTHER_COMPANY } from '../../tests/harness.ts'
import { deleteCompanies } from '../db/companyDeletion.ts'
import { centralDb, db } from '../db/connections.ts'
import { insertRow, updateRow } from '../db/rows.ts'
import { reconcileAll } from '../platform/notifications/runs.ts'
import { runStartupStep } from '../startup.ts'
import { getInvoice } from '../trading/invoices/reading.ts'
import { voidInvoice } from '../trading/invoices/voiding.ts'
import { SIDES } from '../trading/sides.ts'
import { CREDENTIALS, late, lost, refusing, startAuthority } from './authority.fixture.ts'
import { testConnection } from './connection.ts'
import { cancelEtaDocument, refreshSubmissionStatus } from './documentStatus.ts'
import { whileSending } from './filed.ts'
import { addInvoice, resetCompany } from './invoices.fixture.ts'
import { getDiagnosticLogs } from './log.ts'
import { cancelScheduledSubmission, scheduleSubmission, sendDueInvoices } from './schedule.ts'
import { submitInvoice } from './sending.ts'
import { updateEtaSettings } from './settings.ts'
import { getSubmissionHistory } from './submissions.ts'

const ctx = ctxOf()
let authority: Awaited<ReturnType<typeof startAuthority>>

before(async () => {
  authority = await startAuthority()
  Object.assign(process.env, authority.env)
})

beforeEach(() => {
  resetCompany({ tax_number: '123456789' })
  updateEtaSettings(ctx, { ...CREDENTIALS, enabled: true })
  authority.documents.clear()
  authority.requests.length = 0
})

const SUBMISSION = /documentsubmissions$/

const submit = (id: string) => submitInvoice(COMPANY, id, {}, ctx.user)
const refresh = (id: string) => refreshSubmissionStatus(COMPANY, id, ctx.user)
const states = (id: string) => getSubmissionHistory(COMPANY, id).map(({ status }) => status)
const latest = (id: string) =>
  getSubmissionHistory(COMPANY, id)[0] ?? assert.fail('the invoice has no submission')
const logged = () =>
  getDiagnosticLogs(COMPANY)
    .map(({ action, status }) => `${action} ${status}`)
    .reverse()
    .slice(1)

it('follows an invoice through all states, including a lost answer', async () => {
  const id = addInvoice()
  const stateOfInvoice = () => getInvoice(COMPANY, SIDES.sales, id)?.eta_status
  assert.equal(stateOfInvoice(), 'NOT_SUBMITTED')

  const { submissionId } = scheduleSubmission(ctx, id, '')
  assert.deepEqual(states(id), ['QUEUED'])
  cancelScheduledSubmission(COMPANY, submissionId, ctx.user)
  assert.throws(() => cancelScheduledSubmission(COMPANY, submissionId), /بحالة \(CANCELLED\)/)

  authority.next(SUBMISSION, lost)
  const unheard = await submit(id)
  assert.equal(unheard.success, false)
  assert.match(unheard.message, /^تعذر إرسال الفاتورة لمصلحة الضرائب: انقطع الاتصال.* وربما وصلت/)
  assert.match(latest(id).validation_errors ?? '', /^{"error":"انقطع الاتصال/)
  await assert.rejects(refresh(id), /لا يوجد UUID/)

  const sent = await submit(id)
  assert.equal(sent.publicUrl, `${authority.url}/documents/${sent.documentUuid}/share/LONG`)
  assert.equal(stateOfInvoice(), 'SUBMITTED')
  const document = authority.documents.get(sent.documentUuid ?? '') ?? assert.fail()
  assert.equal(JSON.stringify(document.document), latest(id).request_payload)
  // The authority had received the first one as well.
  assert.equal(authority.documents.size, 2)

  Object.assign(document, {
    status: 'invalid',
    steps: [{ status: 'Invalid', name: 'ع' }, { status: 'Valid' }],
  })
  assert.equal((await refresh(id)).status, 'INVALID')
  assert.equal(latest(id).validation_errors, '[{"status":"Invalid","name":"ع"}]')
  Object.assign(document, { status: 'VALID', steps: [] })
  assert.match((await refresh(sent.localSubmissionId)).message, /معتمدة وصالحة بالكامل/)
  assert.equal(latest(id).validation_errors, null)

  await assert.rejects(submit(id), /مرسلة بالفعل/)
  await cancelEtaDocument(COMPANY, id, ' ', ctx.user)
  assert.deepEqual(states(id), ['CANCELLED', 'REJECTED', 'CANCELLED'])
  assert.equal((await refresh(id)).status, 'CANCELLED')
  assert.equal((await submit(id)).success, true)
  assert.deepEqual(logged(), [
    'SCHEDULE_SUBMISSION SUCCESS',
    'CANCEL_SUBMISSION SUCCESS',
    'SUBMIT_INVOICE SUBMITTED',
    'REFRESH_STATUS INVALID',
    'REFRESH_STATUS VALID',
    'CANCEL_DOCUMENT SUCCESS',
    'REFRESH_STATUS CANCELLED',
    'SUBMIT_INVOICE SUBMITTED',
  ])
  assert.equal(getDiagnosticLogs(COMPANY)[0]?.user_id, ADMIN)
})

describe('a submission', () => {
  it('reports the reason if the authority rejects it', async () => {
    const faulty = { submissionId: 'S', rejectedDocuments: [{ internalID: '1', error: { message: 'خطأ' } }] }
    const cases: [RegExp, number, unknown, message: RegExp, errors: string][] = [
      [SUBMISSION, 202, faulty, /لوجود أخطاء في التحقق/, '{"message":"خطأ"}'],
      [SUBMISSION, 202, { ...faulty, submissionId: null }, /\(كود 202\): خطأ$/, '"submissionId":null'],
      [SUBMISSION, 422, { error: { message: 'مكرر' } }, /\(كود 422\): مكرر$/, '{"error":{"message":"مكرر"}}'],
      [
        SUBMISSION,
        502,
        undefined,
        /\(كود 502\): Bad Gateway، وربما وصلت/,
        '{"statusText":"Bad Gateway","note":"وربما وصلت',
      ],
      [/token/, 401, { error: 'x' }, /\(Access Token\) من مصلحة الضرائب المصرية: x$/, 'Access Token'],
    ]
    for (const [path, status, body, message, errors] of cases) {
      const id = addInvoice()
      authority.next(path, refusing(status, body))
      const result = await submit(id)
      assert.deepEqual([result.success, latest(id).status], [false, 'REJECTED'])
      assert.match(result.message, message)
      assert.ok(latest(id).validation_errors?.includes(errors), errors)
    }
    assert.deepEqual(logged(), ['SUBMIT_INVOICE REJECTED'])
  })

  it('is sent once if requested several times', async () => {
    const id = addInvoice()
    const { promise, resolve } = Promise.withResolvers<void>()
    authority.next(SUBMISSION, late(promise))
    const first = submit(id)
    await assert.rejects(submit(id), /مرسلة بالفعل/)
    resolve()
    assert.equal((await first).success, true)
    await assert.rejects(submit(id), /مرسلة بالفعل/)
    assert.throws(() => scheduleSubmission(ctx, id, ''), /مرسلة بالفعل/)
    assert.equal(authority.documents.size, 1)
  })

  it('is refused if the invoice was edited while it was being signed', async () => {
    const id = addInvoice()
    const sending = submit(id)
    db.run("UPDATE sales_invoices SET updated_at = '2026-01-01 00:00:00' WHERE id = ?", id)
    await assert.rejects(sending, /تغيرت الفاتورة أثناء تجهيزها للإرسال/)
    assert.deepEqual([states(id), authority.documents.size], [[], 0])
  })

  it('that a stopped server left open can be repeated', async () => {
    const interrupted = async () => {
      const id = addInvoice()
      const { localSubmissionId } = await submit(id)
      updateRow('eta_submissions', localSubmissionId, { document_uuid: null, submission_uuid: null })
      return id
    }
    const repeated = await interrupted()
    await submit(repeated)
    assert.deepEqual(states(repeated), ['SUBMITTED', 'REJECTED'])

    const left = await interrupted()
    const answered = addInvoice()
    await submit(answered)
    runStartupStep('einvoices', assert.ifError)
    assert.deepEqual([states(left), states(answered)], [['REJECTED'], ['SUBMITTED']])
  })

  it('prevents voiding the invoice until the authority has cancelled it', async () => {
    const id = addInvoice()
    const voided = () => voidInvoice(ctx, SIDES.sales, id, '')
    const { promise, resolve } = Promise.withResolvers<void>()
    authority.next(SUBMISSION, late(promise))
    const sending = submit(id)
    await setImmediate()
    assert.throws(voided, /مقدمة لمصلحة الضرائب/)
    resolve()
    await sending
    assert.throws(voided, /مقدمة لمصلحة الضرائب/)
    await cancelEtaDocument(COMPANY, id)
    assert.equal(voided().status, 'VOID')
  })

  it('to the test system does not count once the company files in production', async () => {
    const tried = addInvoice()
    const waiting = addInvoice()
    await submit(tried)
    scheduleSubmission(ctx, waiting, '2026-01-01T10:00')
    updateEtaSettings(ctx, { environment: 'prod' })
    assert.equal(getInvoice(COMPANY, SIDES.sales, tried)?.eta_status, 'NOT_SUBMITTED')
    const { submissionId } = scheduleSubmission(ctx, tried, '2099-01-01T10:00')
    await sendDueInvoices()
    assert.deepEqual([states(tried), states(waiting)], [['QUEUED', 'SUBMITTED'], ['CANCELLED']])

    // A document filed in production counts whatever the settings are.
    updateRow('eta_submissions', submissionId, { status: 'VALID' })
    updateEtaSettings(ctx, { environment: 'preprod' })
    assert.equal(getInvoice(COMPANY, SIDES.sales, tried)?.eta_status, 'VALID')
  })

  it('is not recorded if the invoice cannot be sent', async () => {
    const draft = addInvoice({ status: 'DRAFT' })
    await assert.rejects(submit(draft), /إلا بعد ترحيلها/)
    const foreign = addInvoice({ company_id: OTHER_COMPANY })
    await assert.rejects(submit(foreign), /غير موجودة/)
    assert.deepEqual([states(draft), authority.requests], [[], []])
  })
})

describe('a scheduled submission', () => {
  const schedule = (at: unknown, id = addInvoice()) => ({ id, ...scheduleSubmission(ctx, id, at) })

  it('keeps its delay if the clock was a year ahead', async () => {
    const { id } = schedule('')
    const later = "strftime('%Y-%m-%dT%H:%M:%fZ', scheduled_at, '+1 year')"
    db.run(
      `UPDATE eta_submissions SET created_at = datetime(created_at, '+1 year'), scheduled_at = ${later}
       WHERE invoice_id = ?`,
      id,
    )
    await sendDueInvoices()
    const [wait = 0] = [latest(id).scheduled_at].map((time) => Date.parse(time ?? '') - Date.now())
    assert.ok(wait > 3_000_000 && wait < 3_700_000, String(wait))
    assert.deepEqual(states(id), ['QUEUED'])
    cancelScheduledSubmission(COMPANY, id)
  })

  it("uses the company's time zone, and is due in an hour by default", () => {
    ctx.clientTimezone = 'Africa/Cairo'
    const { scheduledAt, message } = schedule('2026-07-01T15:00')
    assert.equal(scheduledAt, '2026-07-01T12:00:00.000Z')
    assert.match(message, /03:00 م\.$/)
    assert.equal(schedule('2026-07-01T15:00:00+02:00').scheduledAt, '2026-07-01T13:00:00.000Z')
    assert.ok(Math.abs(Date.parse(schedule('').scheduledAt) - Date.now() - 3_600_000) < 60_000)
    for (const nonsense of ['غد', '2026-13-01T10:00', '9999-01-01T10:00'])
      assert.throws(() => schedule(nonsense), /غير صالح/)
  })

  it('cannot be cancelled while it is being sent', async () => {
    const { id, submissionId } = schedule('')
    const withdraw = () => cancelScheduledSubmission(COMPANY, submissionId)
    await whileSending(id, async () => assert.throws(withdraw, /قيد الإرسال الآن/))
    assert.equal(withdraw().success, true)
  })

  it('is sent once when it is due, in its own row', async () => {
    const due = schedule('2026-01-01T10:00')
    const later = schedule('2099-01-01T10:00')
    const moved = schedule('2026-01-01T09:00', due.id)
    const overtaken = schedule('2026-01-01T10:00')
    await submit(overtaken.id)
    const voided = schedule('2026-01-01T11:00')
    updateRow('sales_invoices', voided.id, { status: 'VOID' })
    const failing = schedule('2026-01-01T12:00')
    authority.next(/token/, late(Promise.resolve()))
    authority.next(/token/, refusing(500, null))

    await Promise.all([sendDueInvoices(), sendDueInvoices()])
    await sendDueInvoices()
    assert.deepEqual(states(later.id), ['QUEUED'])
    assert.deepEqual(states(due.id), ['SUBMITTED', 'CANCELLED'])
    assert.equal(latest(due.id).id, moved.submissionId)
    assert.deepEqual(states(overtaken.id), ['SUBMITTED', 'CANCELLED'])
    assert.match(getSubmissionHistory(COMPANY, overtaken.id)[1]?.validation_errors ?? '', /مرسلة بالفعل/)
    assert.deepEqual([states(voided.id), states(failing.id)], [['CANCELLED'], ['QUEUED']])
    assert.match(latest(voided.id).validation_errors ?? '', /الفاتورة ملغاة/)
    assert.equal(authority.documents.size, 2)

    // The access token could not be requested, so the submission is repeated.
    assert.match(latest(failing.id).validation_errors ?? '', /Access Token/)
    db.run("UPDATE eta_submissions SET updated_at = datetime('now', '-16 minutes')")
    await sendDueInvoices()
    assert.deepEqual([states(failing.id), latest(failing.id).validation_errors], [['SUBMITTED'], null])
  })

  it('is cancelled if a later attempt may have arrived', async () => {
    const { id, submissionId } = schedule('2026-01-01T10:00')
    authority.next(SUBMISSION, lost)
    await submit(id)
    await sendDueInvoices()
    assert.deepEqual([states(id), authority.documents.size], [['REJECTED', 'CANCELLED'], 1])
    assert.equal(getSubmissionHistory(COMPANY, id).at(-1)?.id, submissionId)
  })

  it('waits while e-invoicing is switched off', async () => {
    const { id } = schedule('2026-01-01T10:00')
    updateEtaSettings(ctx, { enabled: false })
    await sendDueInvoices()
    await assert.rejects(submit(id), /غير مفعّل/)
    assert.throws(() => schedule(''), /غير مفعّل/)
    assert.deepEqual([states(id), authority.requests], [['QUEUED'], []])
    updateEtaSettings(ctx, { enabled: true })
    await sendDueInvoices()
    assert.deepEqual(states(id), ['SUBMITTED'])
  })

  it('causes a notification if it was rejected or is a day late', async () => {
    const told = () => {
      reconcileAll(COMPANY, true)
      const rows = db.all<{ record_id: string }>(
        "SELECT record_id FROM notifications WHERE dedup_key GLOB 'ETA_*' ORDER BY rowid",
      )
      return rows.map(({ record_id }) => record_id)
    }
    const waiting = schedule('')
    assert.deepEqual(told(), [])
    const refused = schedule('2026-01-01T10:00')
    authority.next(SUBMISSION, refusing(422, { error: 'مكرر' }))
    await sendDueInvoices()
    assert.deepEqual([states(refused.id), told()], [['REJECTED'], [refused.id]])
    updateRow('eta_submissions', waiting.submissionId, { scheduled_at: '2026-01-01T10:00:00.000Z' })
    assert.deepEqual(told(), [refused.id, waiting.id])
    await submit(refused.id)
    assert.deepEqual(told(), [waiting.id])
  })
})

it('the connection test reports missing settings, rejected credentials and network errors', async () => {
  assert.match((await testConnection(COMPANY)).message, /\(بيئة الاختبار التجريبية - نسخة 0\.9\)/)
  updateEtaSettings(ctx, { client_secret: 'x' })
  const refused = await testConnection(COMPANY)
  assert.match(refused.message, /\(preprod\): invalid_client\. تأكد/)

  authority.next(/token/, lost)
  assert.match((await testConnection(COMPANY)).message, /connect\/token\): انقطع الاتصال/)
  // Secrets are not sent without encryption.
  process.env.QORVELIUM_ETA_PREPROD_ID_URL = 'http://example.com'
  assert.match((await testConnection(COMPANY)).message, /غير آمن/)
  Object.assign(process.env, authority.env)

  updateEtaSettings(ctx, { client_secret: '', taxpayer_id: '' })
  db.run('UPDATE companies SET tax_number = ? WHERE id = ?', '12', COMPANY)
  const { message } = await testConnection(COMPANY)
  assert.match(message, /التالية:\n- رقم التسجيل.*\n- الرمز السري \(Client Secret\)$/)
  assert.deepEqual(
    logged().filter((entry) => entry.startsWith('TEST')),
    ['SUCCESS', 'FAILED', 'NETWORK_ERROR', 'NETWORK_ERROR'].map((status) => `TEST_CONNECTION ${status}`),
  )
})

it('cancels scheduled submissions of a deleted company', async () => {
  const id = addInvoice()
  scheduleSubmission(ctx, id, '2026-01-01T10:00')
  separateFiles()
  insertRow('company_deletion_tombstones', { id: 'gone', company_id: COMPANY, company_name: 'x' }, centralDb)
  deleteCompanies(centralDb, [COMPANY])
  await sendDueInvoices()
  assert.deepEqual([states(id), authority.requests], [['CANCELLED'], []])
})
