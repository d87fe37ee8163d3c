import assert from 'node:assert/strict'
import { before, it } from 'node:test'
import { differenceSinceRestore } from '../../core/einvoicing.ts'
import { addYear } from '../../tests/fiscal.ts'
import { COMPANY, ctxOf } from '../../tests/harness.ts'
import { createBackup } from '../backup/create.ts'
import { restoreBackup } from '../backup/restore.ts'
import { db } from '../db/connections.ts'
import { v197 } from '../db/migrations/197_contents_of_filed_invoices.ts'
import { insertRow } from '../db/rows.ts'
import { reconcileAll } from '../platform/notifications/runs.ts'
import { createInvoice } from '../trading/invoices/creation.ts'
import { updateInvoice } from '../trading/invoices/editing.ts'
import { postInvoice } from '../trading/invoices/posting.ts'
import { getInvoice } from '../trading/invoices/reading.ts'
import { voidInvoice } from '../trading/invoices/voiding.ts'
import { SIDES } from '../trading/sides.ts'
import { CREDENTIALS, startAuthority } from './authority.fixture.ts'
import { cancelEtaDocument } from './documentStatus.ts'
import { confirmMissing, mayBeFiled } from './filed.ts'
import { addInvoice, resetCompany } from './invoices.fixture.ts'
import { scheduleSubmission, sendDueInvoices } from './schedule.ts'
import { submitInvoice } from './sending.ts'
import { updateEtaSettings } from './settings.ts'

const ctx = ctxOf()
const LONG_AGO = { created_at: '2026-01-01 08:00:00' }
let authority: Awaited<ReturnType<typeof startAuthority>>

before(async () => {
  authority = await startAuthority()
  Object.assign(process.env, authority.env)
  addYear(2026, { is_active: 1 })
  resetCompany({ tax_number: '123456789' })
  updateEtaSettings(ctx, { ...CREDENTIALS, enabled: true })
})

const invoiceOf = (id: string) => getInvoice(COMPANY, SIDES.sales, id) ?? assert.fail()

it('files no invoice twice after a restore, and reuses no filed number', async () => {
  const sent = addInvoice(LONG_AGO)
  const waiting = addInvoice(LONG_AGO)
  const unknown = addInvoice(LONG_AGO)
  const planned = addInvoice(LONG_AGO)
  scheduleSubmission(ctx, sent, '2026-01-01T10:00')
  scheduleSubmission(ctx, waiting, '2026-01-01T10:00')
  const { filePath } = createBackup()

  db.run("UPDATE eta_submissions SET scheduled_at = '2099-01-01' WHERE invoice_id = ?", waiting)
  await sendDueInvoices()
  scheduleSubmission(ctx, planned, '2099-01-01T10:00')
  const number = 'INV-2026-0041'
  await submitInvoice(COMPANY, addInvoice({ invoice_number: number }), {}, ctx.user)
  assert.equal(authority.documents.size, 2)

  restoreBackup(filePath)
  await sendDueInvoices()
  assert.equal(authority.documents.size, 2)
  assert.equal(invoiceOf(sent).eta_status, 'SUBMITTED')
  for (const id of [waiting, planned])
    assert.match(String(invoiceOf(id).eta_submission?.validation_errors), /وربما وصلت .* راجع بوابة/)
  assert.deepEqual([sent, waiting, unknown].map(invoiceOf).map(mayBeFiled), [false, true, true])

  const line = { description: 'خدمة', quantity: 1, unit_price: 100 }
  const next = createInvoice(ctx, SIDES.sales, { invoice_date: '2026-03-01', items: [line] })
  assert.deepEqual([next.invoice_number, mayBeFiled(next)], ['INV-2026-0042', false])
})

it('voids an invoice that may be filed only after a check on the portal', () => {
  const id = addInvoice(LONG_AGO)
  const voided = () => voidInvoice(ctx, SIDES.sales, id, '')
  assert.throws(voided, { code: 'MAY_BE_FILED', remedy: { invoiceId: id } })
  confirmMissing(COMPANY, id, ctx.user)
  assert.equal(voided().status, 'VOID')
})

it('tells users that a restored invoice was edited or posted after the backup, and then filed', async () => {
  const year = { start_date: '2026-01-01', end_date: '2026-12-31' }
  insertRow('accounting_periods', { id: 'year', company_id: COMPANY, fiscal_year_id: 'fy_2026', ...year })
  const line = { description: 'خدمة', quantity: 1, unit_price: 100 }
  const ids = [true, true, false].map(
    (auto_post) =>
      createInvoice(ctx, SIDES.sales, { invoice_date: '2026-03-01', auto_post, items: [line] }).id,
  )
  const [edited = '', , draft = ''] = ids
  const told = () => {
    reconcileAll(COMPANY, true)
    const notices = db.all("SELECT title FROM notifications WHERE dedup_key LIKE 'ETA_DIFFERENT%'")
    const messages = ids.map(invoiceOf).map(({ eta_submission, status }) => {
      const [reason] =
        /عُدّلت|رُحّلت/.exec(differenceSinceRestore(eta_submission, status === 'DRAFT') ?? '') ?? []
      return reason
    })
    assert.equal(notices.length, messages.filter(Boolean).length)
    return messages
  }
  const none = [undefined, undefined, undefined]

  const older = createBackup().filePath
  for (const id of ids) confirmMissing(COMPANY, id, ctx.user)
  updateInvoice(ctx, SIDES.sales, edited, { items: [{ ...line, quantity: 2 }] })
  postInvoice(ctx, SIDES.sales, draft)
  const newer = createBackup(`${older}.newer`).filePath
  for (const id of ids) await submitInvoice(COMPANY, id, {}, ctx.user)
  // Submissions of earlier versions have no contents until the migration adds them.
  db.run('UPDATE eta_submissions SET filed_contents = NULL WHERE invoice_id = ?', edited)
  db.transaction(() => v197.up(db.getDatabase()))
  assert.deepEqual(told(), none)

  restoreBackup(older)
  assert.equal(invoiceOf(edited).total_amount, 114)
  assert.deepEqual(told(), ['عُدّلت', undefined, 'رُحّلت'])
  restoreBackup(newer)
  assert.deepEqual(told(), none)

  restoreBackup(older)
  await cancelEtaDocument(COMPANY, edited, '', ctx.user)
  postInvoice(ctx, SIDES.sales, draft)
  assert.deepEqual(told(), none)
})
