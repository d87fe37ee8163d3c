import assert from 'node:assert/strict'
import { beforeEach, describe, it } from 'node:test'
import { COMPANY } from '../../../tests/company.ts'
import { addYear, clearCalendar } from '../../../tests/fiscal.ts'
import { ctxOf } from '../../../tests/users.ts'
import { InternalApproval } from '../../access/approval.ts'
import { hashPassword } from '../../access/passwords.ts'
import { settings } from '../../company/settings.ts'
import { db } from '../../db/connections.ts'
import { generateFiscalYearPeriods } from './generation.ts'
import type { PeriodOptions } from './openPeriod.ts'
import { periodOn } from './periods.ts'
import { assertOpenFor } from './postingGate.ts'

const ctx = ctxOf()

/** The name of the period that accepts a posting, or the refusal. */
function gate(date: string, options?: PeriodOptions, by = ctx): string {
  try {
    const { fiscalYear, period } = assertOpenFor(by, 'ENTRY', date, options)
    assert.equal(period?.fiscal_year_id, fiscalYear?.id)
    return period?.name ?? ''
  } catch (error) {
    return (error as Error).message
  }
}

const setStatus = (status: string, day: string) =>
  db.run('UPDATE accounting_periods SET status = ? WHERE ? BETWEEN start_date AND end_date', status, day)

const idOn = (year: number, day: string) => periodOn(`fy_${year}`, day)?.id

beforeEach(() => {
  clearCalendar()
  addYear(2025)
  addYear(2026, { is_active: 1 })
  for (const year of ['fy_2025', 'fy_2026']) generateFiscalYearPeriods(ctx, year)
})

describe('a posting', () => {
  it('belongs to the active year unless another one is given', () => {
    assert.equal(gate('2026-03-31'), 'فترة 3 (مارس 2026)')
    assert.match(gate('2025-03-31'), /خارج نطاق السنة المالية \(سنة 2026: من 2026-01-01 إلى 2026-12-31\)/)
    assert.match(
      gate('2025-03-31'),
      /\(سنة 2025\)، ويلزم تعيينها كسنة نشطة من «المالية ← السنوات والفترات المالية» .* يعيّنها مدير النظام أو من يدير الحسابات/,
    )
    assert.equal(gate('2025-03-31', { fiscalYearId: 'fy_2025' }), 'فترة 3 (مارس 2025)')
    assert.match(gate('2025-03-31', { fiscalYearId: 'fy_none' }), /^السنة المالية المحددة غير موجودة/)
  })

  it('must lie in the given period', () => {
    const march = idOn(2026, '2026-03-01')
    assert.equal(gate('2026-03-31', { periodId: march }), 'فترة 3 (مارس 2026)')
    assert.match(gate('2026-04-01', { periodId: march }), /خارج نطاق الفترة المحاسبية المحددة \(فترة 3/)
    assert.match(
      gate('2026-03-31', { periodId: idOn(2025, '2025-03-01') }),
      /لا تنتمي إلى السنة المالية المختارة/,
    )
    assert.equal(gate('2026-03-31', { periodId: 'per_none' }), 'الفترة المحاسبية المحددة غير موجودة.')
  })

  it('requires a period for its day', () => {
    db.run('DELETE FROM accounting_periods WHERE id = ?', idOn(2026, '2026-03-01'))
    assert.match(gate('2026-03-31'), /^لا توجد فترة محاسبية معرفة تغطي تاريخ العملية \(2026-03-31\)/)
  })

  it('is refused while a closed year is viewed, but not while an open one is', () => {
    settings.write(COMPANY, 'viewing_fiscal_year_id', 'fy_2025', 'general')
    assert.equal(gate('2026-03-31'), 'فترة 3 (مارس 2026)')
    db.run("UPDATE fiscal_years SET is_closed = 1 WHERE id = 'fy_2025'")
    assert.match(gate('2026-03-31'), /^أنت تستعرض حالياً سنة مالية مغلقة \(سنة 2025\)/)
    assert.match(gate('2025-03-31', { fiscalYearId: 'fy_2025' }), /^السنة المالية \(سنة 2025\) مغلقة بالكامل/)
  })

  it('creates the first fiscal year if the company has none', () => {
    clearCalendar()
    assert.equal(gate('2026-03-10'), 'فترة 3 (مارس 2026)')
  })
})

it('accepts an opening entry on the first day in the first period, even if that begins later', () => {
  const opening = { referenceType: 'OPENING' }
  const january = idOn(2026, '2026-01-01')
  db.run("UPDATE accounting_periods SET start_date = '2026-01-08' WHERE id = ?", january)
  assert.equal(gate('2026-01-01', opening), 'فترة 1 (يناير 2026)')
  assert.equal(gate('2026-01-01', { ...opening, periodId: january }), 'فترة 1 (يناير 2026)')
  assert.match(
    gate('2026-01-01', { ...opening, periodId: idOn(2026, '2026-02-01') }),
    /^يجب تسجيل وترحيل القيد الافتتاحي/,
  )
  assert.match(gate('2026-01-01'), /^لا توجد فترة محاسبية/)
  assert.equal(gate('2026-02-01', opening), 'فترة 2 (فبراير 2026)')
})

describe('a closed or locked period', () => {
  const protect = (enabled: string) => {
    settings.write(COMPANY, 'tx_protection_enabled', enabled, 'security')
    settings.write(COMPANY, 'tx_protection_password_hash', hashPassword('حماية-2026'), 'security')
  }
  const withPassword = (password: string) => ctxOf(undefined, { managerPassword: password })

  it('accepts entries only with approval, which sales and purchases never request', () => {
    const CLOSED = /^الفترة المحاسبية \(فترة 3 \(مارس 2026\)\) مغلقة\. لا يمكن ترحيل قيود/
    setStatus('CLOSED', '2026-03-10')
    protect('true')
    const right = withPassword('حماية-2026')
    assert.match(gate('2026-03-10', {}, right), CLOSED)
    assert.match(gate('2026-03-10', { allowsApproval: true }), CLOSED)
    assert.match(gate('2026-03-10', { allowsApproval: true }, withPassword('x')), CLOSED)
    assert.equal(gate('2026-03-10', { allowsApproval: true }, right), 'فترة 3 (مارس 2026)')
    assert.equal(gate('2026-03-10', { internal: new InternalApproval() }), 'فترة 3 (مارس 2026)')
    assert.match(gate('2026-03-10', { allowsApproval: true }), /أو اعتماد إداري مصرح به\. يعيد فتحها/)
    // Without protection, no approval is possible, whatever password is sent.
    protect('false')
    for (const options of [{ allowsApproval: true }, { internal: new InternalApproval() }]) {
      assert.match(gate('2026-03-10', options, right), CLOSED)
      assert.match(
        gate('2026-03-10', options),
        /إلا بعد إعادة فتح الفترة\. يعيد فتحها مدير الشركة أو المدير العام/,
      )
    }
  })

  it('accepts no entries if it is locked', () => {
    setStatus('LOCKED', '2026-03-10')
    assert.match(gate('2026-03-10', { allowsApproval: true }), /مقفلة نهائياً \(LOCKED\)\. يحظر تماماً/)
  })
})
