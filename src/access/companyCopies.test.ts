import assert from 'node:assert/strict'
import { it } from 'node:test'
import { separateFiles } from '../../tests/files.ts'
import { CLERK, COMPANY, ctxOf, PASSWORD, tokenOf } from '../../tests/harness.ts'
import { updateCompanyProfile } from '../company/profile.ts'
import { createCompanyUser, updateCompanyUser } from '../company/userMaintenance.ts'
import { centralDb } from '../db/connections.ts'
import { copyOpenCompanies } from './companyCopies.ts'
import { authenticateDesktopUser } from './desktopSignIn.ts'
import { isSessionOpen } from './sessions.ts'

it('lets a company readmit a user whom it had blocked before its data was moved out of the program folder', () => {
  centralDb.run('DELETE FROM users WHERE is_super_admin = 1')
  updateCompanyUser(ctxOf(), CLERK, { status: 'DISABLED' })
  separateFiles()
  copyOpenCompanies()
  updateCompanyUser(ctxOf(), CLERK, { status: 'ACTIVE' })
  assert.ok(isSessionOpen(tokenOf(CLERK)))
})

it('updates names and addresses in the platform file, and refuses the old ones', () => {
  const ctx = ctxOf()
  const before = String(ctx.company?.email)
  separateFiles()
  const signIn = (companyEmail: string) =>
    authenticateDesktopUser({ companyEmail, username: 'huda', password: PASSWORD, clientIp: '10.0.0.7' })
  updateCompanyUser(ctx, CLERK, { name: 'هدى', username: 'huda' })
  const { id } = createCompanyUser(ctx, { name: 'علي', username: 'ali', password: PASSWORD })
  updateCompanyProfile(ctx, { name: 'شركة النهر', email: 'new@nile.example.com' })

  const known = (table: string, key: string) =>
    centralDb.get(`SELECT name FROM ${table} WHERE id = ?`, key)?.name
  assert.deepEqual(
    [known('companies', COMPANY), known('users', CLERK), known('users', id)],
    ['شركة النهر', 'هدى', 'علي'],
  )
  assert.throws(() => signIn(before))
  assert.equal(signIn('new@nile.example.com').user.id, CLERK)
})
