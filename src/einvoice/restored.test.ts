import assert from 'node:assert/strict'
import { before, it } from 'node:test'
import { addYear } from '../../tests/fiscal.ts'
import { COMPANY, ctxOf } from '../../tests/harness.ts'
import { createBackup } from '../backup/create.ts'
import { restoreBackup } from '../backup/restore.ts'
import { db } from '../db/connections.ts'
import { createInvoice } from '../trading/invoices/creation.ts'
import { getInvoice } from '../trading/invoices/reading.ts'
import { voidInvoice } from '../trading/invoices/voiding.ts'
import { SIDES } from '../trading/sides.ts'
import { CREDENTIALS, startAuthority } from './authority.fixture.ts'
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
