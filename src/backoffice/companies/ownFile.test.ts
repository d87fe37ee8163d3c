import assert from 'node:assert/strict'
import { before, describe, it } from 'node:test'
import { separateFiles } from '../../../tests/files.ts'
import { ADMIN, COMPANY, ctxOf, PASSWORD, PLATFORM_ADMIN, signIn } from '../../../tests/harness.ts'
import { healTenantToCentral } from '../../access/companyCopies.ts'
import { authenticateDesktopUser } from '../../access/desktopSignIn.ts'
import { getSession } from '../../access/sessions.ts'
import { login } from '../../access/signIn.ts'
import { centralDb, db } from '../../db/connections.ts'
import { deleteCompany } from './deletion/deletion.ts'
import { updateCompany } from './profile.ts'
import { listCompanies } from './reading.ts'
import { updateCompanyStatus } from './status.ts'

const office = (body: object = {}) => ctxOf(PLATFORM_ADMIN, { ...body })

describe('a company that has its books in a file of its own', () => {
  before(separateFiles)

  it('stops working at once when the platform suspends it', () => {
    const token = signIn(ADMIN)
    updateCompanyStatus(office({ status: 'SUSPENDED', reason: 'x' }), COMPANY)
    assert.equal(getSession(token), null)
    assert.throws(() => login({ email: `admin@${COMPANY}.example.com`, password: PASSWORD }), /suspended/)
    updateCompanyStatus(office({ status: 'ACTIVE' }), COMPANY)
    assert.ok(getSession(signIn(ADMIN)))
  })

  it('learns what the platform calls it, and keeps what it has changed itself', () => {
    db.run("UPDATE companies SET phone = '0111' WHERE id = ?", COMPANY)
    updateCompany(office({ name: 'النيل الجديدة' }), COMPANY)
    healTenantToCentral(COMPANY)
    for (const file of [centralDb, db])
      assert.equal(file.get('SELECT name FROM companies WHERE id = ?', COMPANY)?.name, 'النيل الجديدة')
    assert.equal(db.get('SELECT phone FROM companies WHERE id = ?', COMPANY)?.phone, '0111')
  })

  it('keeps its books when it is deleted, and is not brought back by whoever tries to sign in', () => {
    const token = signIn(ADMIN)
    const confirmedCompanyName = centralDb.get('SELECT name FROM companies WHERE id = ?', COMPANY)?.name
    deleteCompany(office({ confirmedCompanyName, explicitConfirmation: 'true' }), COMPANY)
    assert.equal(getSession(token), null)
    assert.ok(db.get('SELECT 1 FROM branches WHERE company_id = ?', COMPANY))

    const desktop = {
      companyEmail: 'info@nile.example.com',
      username: 'admin',
      password: PASSWORD,
      clientIp: '::1',
    }
    for (let round = 1; round <= 2; round++) {
      assert.throws(() => authenticateDesktopUser(desktop), { code: 'COMPANY_DELETED' })
      assert.throws(() => login({ email: `admin@${COMPANY}.example.com`, password: PASSWORD }), {
        code: 'COMPANY_DELETED',
      })
      const { companies } = listCompanies(office())
      assert.ok(!companies.some(({ id }) => id === COMPANY), `round ${round}`)
    }
  })
})
