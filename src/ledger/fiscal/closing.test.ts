/*
 * Tests closing, reopening, viewing and activating fiscal years and their periods against a
 * database. Before each test the calendar is rebuilt with 2025 and an active 2026, both with
 * generated periods, and password protection is switched on. The tests call the operations with
 * contexts that differ in user and password, then read back statuses, settings and audit rows. The
 * order of steps within a test matters, because each step works on the state the previous one
 * left.
 */
import assert from 'node:assert/strict'
import { beforeEach, describe, it } from 'node:test'
import { ADMIN, CLERK, COMPANY } from '../../../tests/company.ts'
import { addEntry, addYear, clearCalendar } from '../../../tests/fiscal.ts'
import { ctxOf } from '../../../tests/users.ts'
import { hashPassword } from '../../access/passwords.ts'
import { settings } from '../../company/settings.ts'
import { db } from '../../db/connections.ts'
import { insertRow } from '../../db/rows.ts'
import type { Ctx } from '../../http/context.ts'
import { clearViewingFiscalYear, setActiveFiscalYear, viewFiscalYear } from './activeYear.ts'
import { closeFiscalYear, reopenFiscalYear } from './closing.ts'
import { getActiveFiscalYear, getEffectiveFiscalYear } from './context.ts'
import { generateFiscalYearPeriods } from './generation.ts'
import { validatePeriodPreClosing } from './periodReview.ts'
import {
  closeAccountingPeriod,
  reopenAccountingPeriod,
  toggleAccountingPeriodStatus,
} from './periodStatus.ts'
import { periodOn, requirePeriod, updateAccountingPeriod } from './periods.ts'
import { getFiscalManagementSummary, hasValidFiscalYearConfig } from './status.ts'
import { updateFiscalYear } from './years.ts'

const PASSWORD = 'حماية-2026'
/**
 * Computed once here and only written to the settings before each test.
 */
const HASH = hashPassword(PASSWORD)
const WITHOUT_PASSWORD = /يرجى إدخال كلمة مرور حماية العمليات/
/**
 * Has both the administrator's right and the password. A plain ctxOf() has the right but no
 * password, so it fails with WITHOUT_PASSWORD while protection is on.
 */
const ctx = ctxOf(ADMIN, { managerApproval: { password: PASSWORD } })

const idOf = (month: string) => periodOn('fy_2026', `2026-${month}-01`)?.id ?? ''
const statusOf = (month: string) => requirePeriod(COMPANY, idOf(month)).status
/**
 * Counts the whole table, so the number only means something as the difference between two calls.
 */
const audits = () => Number(db.get('SELECT COUNT(*) AS count FROM audit_logs')?.count)

beforeEach(() => {
  // Rows of the previous test must go first. A draft invoice left over would change the counts of
  // a period's check, and one with a payment would stop a year from closing.
  clearCalendar()
  db.run('DELETE FROM sales_invoices')
  settings.write(COMPANY, 'tx_protection_enabled', 'true', 'security')
  settings.write(COMPANY, 'tx_protection_password_hash', HASH, 'security')
  addYear(2025)
  addYear(2026, { is_active: 1 })
  // The years must exist before their periods are generated. Later assertions rely on 12 periods
  // in a year.
  for (const year of ['fy_2025', 'fy_2026']) generateFiscalYearPeriods(ctx, year)
})

describe('a fiscal year', () => {
  it('closes and reopens with its periods, except locked ones', () => {
    // Locking one of the twelve periods leaves 11 that closing and reopening may change, hence the
    // 11 below. The status is accepted in lower case.
    toggleAccountingPeriodStatus(ctx, idOf('01'), 'locked')
    assert.throws(() => closeFiscalYear(ctxOf(), 'fy_2026'), WITHOUT_PASSWORD)
    const closed = closeFiscalYear(ctx, 'fy_2026')
    assert.deepEqual([closed.is_closed, closed.is_active, closed.open_periods_count], [1, 0, 0])
    assert.throws(() => closeFiscalYear(ctx, 'fy_2026'), {
      message: 'السنة المالية (سنة 2026) مغلقة بالفعل.',
    })
    assert.throws(() => setActiveFiscalYear(ctx, 'fy_2026'), /لا يمكن تعيين سنة مالية مغلقة/)
    // 2025 has taken over as the active year. That is why 2026 comes back below with is_active 0:
    // a reopened year is activated only if no other open year is active.
    assert.equal(getActiveFiscalYear(COMPANY)?.id, 'fy_2025')

    // Reopening the year reopens its closed periods, so it requires the same right.
    const clerk = ctxOf(CLERK, { managerPassword: PASSWORD })
    // The clerk's request contains the correct password, so the refusal comes from the missing
    // right alone.
    assert.throws(() => reopenFiscalYear(clerk, 'fy_2026'), /تتطلب صلاحيات إدارية عليا/)
    const reopened = reopenFiscalYear(ctx, 'fy_2026')
    assert.deepEqual([reopened.is_closed, reopened.is_active, reopened.open_periods_count], [0, 0, 11])
    assert.equal(statusOf('01'), 'LOCKED')
    assert.throws(() => reopenFiscalYear(ctx, 'fy_2026'), /مفتوحة بالفعل/)
  })

  it('becomes active when it is reopened and no other year is active', () => {
    for (const year of ['fy_2025', 'fy_2026']) closeFiscalYear(ctx, year)
    // A viewed year takes precedence over the active one, so the effective year below is 2025 only
    // because reopening also ends the viewing of 2026.
    viewFiscalYear(ctx, 'fy_2026')
    assert.equal(reopenFiscalYear(ctx, 'fy_2025').is_active, 1)
    assert.equal(getEffectiveFiscalYear(COMPANY)?.id, 'fy_2025')
    assert.equal(settings.read(COMPANY, 'current_fiscal_year_id'), 'fy_2025')
  })

  it('cannot be closed with drafts', () => {
    addEntry('2026-05-01', { fiscal_year_id: 'fy_2026', status: 'DRAFT' })
    assert.throws(() => closeFiscalYear(ctx, 'fy_2026'), /لوجود \(1\) قيد مسودة غير مرحل/)
    // Draft entries are checked before invoices. With the entry posted, the next refusal can only
    // come from the invoice.
    db.run("UPDATE journal_entries SET status = 'POSTED'")
    const draft = { id: 'sale', company_id: COMPANY, invoice_number: 'INV-7', invoice_date: '2026-12-30' }
    // The invoice stops the closing because its date lies within the year, it is a draft and it
    // has a payment. It needs all three.
    insertRow('sales_invoices', { ...draft, status: 'DRAFT', draft_payment: '{"amount":50}' })
    assert.throws(() => closeFiscalYear(ctx, 'fy_2026'), /مبالغ مدفوعة لم تُقيد بعد.*INV-7/)
    // A void invoice no longer counts, even though its draft_payment is still there.
    db.run("UPDATE sales_invoices SET status = 'VOID'")
    assert.equal(closeFiscalYear(ctx, 'fy_2026').is_closed, 1)
  })

  it('can be viewed by the whole company, and activated without reopening its periods', () => {
    assert.equal(viewFiscalYear(ctx, 'fy_2025').is_viewing, true)
    assert.equal(getEffectiveFiscalYear(COMPANY)?.id, 'fy_2025')
    assert.equal(clearViewingFiscalYear(ctx)?.id, 'fy_2026')
    viewFiscalYear(ctx, 'fy_2025')
    // Choosing the active year itself ends the viewing of 2025 instead of starting another one.
    assert.equal(viewFiscalYear(ctx, 'fy_2026').is_viewing, false)
    assert.equal(getEffectiveFiscalYear(COMPANY)?.is_viewing, false)

    closeAccountingPeriod(ctx, idOf('02'))
    setActiveFiscalYear(ctx, 'fy_2026')
    assert.equal(statusOf('02'), 'CLOSED')
  })
})

describe('a period', () => {
  it('is checked before it is closed', () => {
    // JE-1 is dated in March but assigned to January, JE-2 is dated in September but assigned to
    // March. March reports both, so either the date or the assigned period is enough.
    addEntry('2026-03-05', { entry_number: 'JE-1', status: 'DRAFT', period_id: idOf('01') })
    // A difference of 0.02 between debit and credit already makes the entry unbalanced.
    addEntry('2026-09-09', {
      entry_number: 'JE-2',
      total_debit: 5,
      total_credit: 4.98,
      period_id: idOf('03'),
    })
    // The last day of March still belongs to the period. Draft invoices only give a warning, while
    // the two entries block the closing.
    for (const id of ['inv_1', 'inv_2'])
      insertRow('sales_invoices', { id, company_id: COMPANY, invoice_number: id, invoice_date: '2026-03-31' })
    const { canClose, blockingReasons, blockingErrors, warnings, stats } = validatePeriodPreClosing(
      COMPANY,
      idOf('03'),
    )
    assert.equal(canClose, false)
    assert.deepEqual(
      blockingReasons.map(({ details }) => details),
      ['JE-1', 'JE-2'],
    )
    assert.deepEqual(warnings, [
      { message: 'يوجد عدد (2) مسودات فواتير مبيعات غير مرحلة ضمن تاريخ الفترة.', details: 'inv_1، inv_2' },
    ])
    assert.deepEqual(stats, {
      draftEntriesCount: 1,
      unbalancedEntriesCount: 1,
      postedEntriesCount: 1,
      draftSalesCount: 2,
      draftPurchasesCount: 0,
    })
    // The check comes before the password.
    assert.throws(() => closeAccountingPeriod(ctxOf(), idOf('03')), { message: blockingErrors.join(' | ') })
    // JE-1 is found here through its period_id, although its date lies in March.
    assert.equal(validatePeriodPreClosing(COMPANY, idOf('01')).stats.draftEntriesCount, 1)
  })

  it('closes with approval, and closing it again changes nothing', () => {
    assert.throws(() => closeAccountingPeriod(ctxOf(), idOf('03')), WITHOUT_PASSWORD)
    assert.equal(statusOf('03'), 'OPEN')
    assert.equal(closeAccountingPeriod(ctx, idOf('03')).period.status, 'CLOSED')
    // Taken after the first closing, so the difference shows only what the repeated call writes.
    const before = audits()
    assert.equal(closeAccountingPeriod(ctx, idOf('03')).message, 'الفترة المحاسبية مغلقة بالفعل.')
    assert.equal(audits(), before + 1, 'records only the approval')
  })

  it('is reopened only by an administrator with a reason, and never if it is locked', () => {
    closeAccountingPeriod(ctx, idOf('03'))
    const clerk = ctxOf(CLERK, { managerPassword: PASSWORD })
    // The reason is trimmed before it is measured: this one has 5 characters with its spaces but
    // only 3 without. It is also checked before the right, since the clerk is told about the
    // reason first.
    assert.throws(() => reopenAccountingPeriod(clerk, idOf('03'), ' خطأ '), /5 أحرف على الأقل/)
    assert.throws(() => reopenAccountingPeriod(clerk, idOf('03'), 'تصحيح قيد'), /تتطلب صلاحيات إدارية عليا/)
    assert.throws(() => reopenAccountingPeriod(ctxOf(), idOf('03'), 'تصحيح قيد'), WITHOUT_PASSWORD)
    assert.equal(reopenAccountingPeriod(ctx, idOf('03'), ' تصحيح قيد ').period.status, 'OPEN')
    // The newest row is the reopening itself, so it is written after the row for the approval. The
    // reason is stored without its outer spaces.
    const { action, new_values } = db.get('SELECT * FROM audit_logs ORDER BY rowid DESC LIMIT 1') ?? {}
    assert.deepEqual(
      [action, JSON.parse(String(new_values)).reason],
      ['REOPEN_ACCOUNTING_PERIOD', 'تصحيح قيد'],
    )

    toggleAccountingPeriodStatus(ctx, idOf('03'), 'LOCKED')
    // Neither a named status nor a plain toggle leads out of LOCKED, even with the right and the
    // password.
    for (const status of ['OPEN', undefined])
      assert.throws(() => toggleAccountingPeriodStatus(ctx, idOf('03'), status), /مقفلة نهائياً \(LOCKED\)/)
  })

  it('needs no password without protection, but the same right', () => {
    settings.write(COMPANY, 'tx_protection_enabled', 'false', 'security')
    // With protection off, only the right still matters: a clerk may close a period but not reopen
    // it.
    assert.equal(closeAccountingPeriod(ctxOf(CLERK), idOf('03')).period.status, 'CLOSED')
    assert.throws(() => reopenAccountingPeriod(ctxOf(CLERK), idOf('03'), 'تصحيح قيد'), /صلاحيات إدارية عليا/)
    assert.equal(reopenAccountingPeriod(ctxOf(), idOf('03'), 'تصحيح قيد').period.status, 'OPEN')
  })

  it('loses days only with the approval for reopening it', () => {
    const february = idOf('02')
    const march = idOf('03')
    closeAccountingPeriod(ctx, february)
    // Both changes take days from the closed February: this one removes the 11th to the 28th, and
    // the next one removes the 1st to the 10th by starting the year later.
    const shorten = (by: Ctx) => updateAccountingPeriod(by, february, { end_date: '2026-02-10' })
    const begin = (by: Ctx) => updateFiscalYear(by, 'fy_2026', { start_date: '2026-02-11' })
    const clerk = ctxOf(CLERK, { managerPassword: PASSWORD })
    for (const act of [shorten, begin]) {
      assert.throws(() => act(clerk), /تتطلب صلاحيات إدارية عليا/)
      assert.throws(() => act(ctxOf()), WITHOUT_PASSWORD)
    }
    // A new name takes no days away, so the clerk may change it although the period is closed.
    assert.equal(updateAccountingPeriod(clerk, february, { name: 'شباط' }).name, 'شباط')
    assert.equal(shorten(ctx).end_date, '2026-02-10')

    toggleAccountingPeriodStatus(ctx, march, 'LOCKED')
    // Starting in April would remove the whole of March. Its lock prevents this even with the
    // approval that was enough for February.
    const leaveMarch = () => updateFiscalYear(ctx, 'fy_2026', { start_date: '2026-04-01' })
    assert.throws(leaveMarch, /مقفلة نهائياً/)
  })

  it('changes its status by a single request with the same checks', () => {
    // Without a status the call switches between OPEN and CLOSED, starting here from OPEN. A named
    // status is set directly.
    const toggle = (status?: unknown) => {
      toggleAccountingPeriodStatus(ctx, idOf('04'), status)
      return statusOf('04')
    }
    assert.deepEqual(
      [toggle(), toggle(), toggle('closed'), toggle('open')],
      ['CLOSED', 'OPEN', 'CLOSED', 'OPEN'],
    )
    for (const status of ['ARCHIVED', {}]) assert.throws(() => toggle(status), /المطلوبة غير صالحة/)
    // Added only now, because a draft would already have stopped the closings above.
    addEntry('2026-04-05', { status: 'DRAFT' })
    assert.throws(() => toggle('closed'), /قيود يومية مسودة/)
  })
})

describe('the status for pages', () => {
  it('tells whether the ledger is usable, and which period contains today', () => {
    // The day is passed in, so the result does not depend on the clock.
    const status = hasValidFiscalYearConfig(COMPANY, '2026-03-15')
    assert.deepEqual(
      [status.isValid, status.currentPeriod?.id, status.periods.length],
      [true, idOf('03'), 12],
    )
    // A day outside all periods leaves the configuration valid; only the current period is
    // missing.
    const outside = hasValidFiscalYearConfig(COMPANY, '2027-03-15')
    assert.deepEqual(
      [outside.isValid, outside.currentPeriod, outside.isCurrentDateInside],
      [true, null, false],
    )

    // First the years remain without periods, then the years are removed too. Each state has its
    // own message.
    db.run('DELETE FROM accounting_periods')
    assert.match(hasValidFiscalYearConfig(COMPANY, '2026-03-15').message ?? '', /لم يتم توليد أي فترات/)
    clearCalendar()
    assert.match(hasValidFiscalYearConfig(COMPANY, '2026-03-15').message ?? '', /^لا توجد سنة مالية مهيأة/)
    assert.equal(getFiscalManagementSummary(COMPANY, undefined, '2026-03-15'), undefined)
  })

  it('summarises the selected year beside the active one', () => {
    // One closed period in 2025 makes its counts differ from those of 2026, so 11 and 1 can only
    // come from the selected year.
    closeAccountingPeriod(ctx, periodOn('fy_2025', '2025-01-01')?.id ?? '')
    const summary = getFiscalManagementSummary(COMPANY, 'fy_2025', '2026-03-15')
    assert.ok(summary)
    assert.deepEqual([summary.activeFiscalYear.id, summary.selectedFiscalYear.id], ['fy_2026', 'fy_2025'])
    assert.deepEqual(summary.counts, {
      totalPeriods: 12,
      openPeriods: 11,
      closedPeriods: 1,
      lockedPeriods: 0,
    })
    // The day lies in March of the active year, and no period of 2025 contains it.
    assert.deepEqual([summary.currentPeriod?.id, summary.selectedCurrentPeriod], [idOf('03'), null])
  })
})
