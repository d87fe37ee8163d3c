import assert from 'node:assert/strict'
import { once } from 'node:events'
import { type AddressInfo, createServer } from 'node:net'
import { after, before, describe, it } from 'node:test'
import { separateFiles } from '../../tests/files.ts'
import { CLERK, COMPANY, PLATFORM_ADMIN, signIn } from '../../tests/harness.ts'
import { deleteCompanies } from '../db/companyDeletion.ts'
import { centralDb, db } from '../db/connections.ts'
import { updateRow } from '../db/rows.ts'
import { requestPasswordReset, resetLinksFor, resetPassword } from './passwordReset.ts'
import { sha256 } from './passwords.ts'
import { getSession } from './sessions.ts'
import { login } from './signIn.ts'

const EMAIL = `clerk@${COMPANY}.example.com`
const EXPIRED = { message: 'Invalid or expired password reset link. Please request a new one.' }

/** A minimal mail server that accepts letters. */
const mails: string[] = []
const mailServer = createServer((socket) => {
  let letter: string | undefined
  let pending = ''
  socket.write('220 ready\r\n')
  socket.on('data', (chunk) => {
    const lines = (pending + chunk).split('\r\n')
    pending = lines.pop() ?? ''
    for (const line of lines) {
      if (letter === undefined) {
        if (line === 'DATA') letter = ''
        socket.write(line === 'DATA' ? '354 go on\r\n' : line === 'QUIT' ? '221 bye\r\n' : '250 ok\r\n')
      } else if (line === '.') {
        mails.push(letter)
        mailServer.emit('mail', letter)
        letter = undefined
        socket.write('250 ok\r\n')
      } else letter += `${line}\n`
    }
  })
  socket.on('error', () => {})
})

before(async () => {
  await once(mailServer.listen(0, '127.0.0.1'), 'listening')
  process.env.QORVELIUM_SMTP_URL = `smtp://127.0.0.1:${(mailServer.address() as AddressInfo).port}`
  process.env.QORVELIUM_MAIL_FROM = 'books@example.com'
  process.env.QORVELIUM_PUBLIC_URL = 'https://books.example.com/'
})
after(() => mailServer.close())

/** Requests a link and returns its token from the letter that arrives. */
async function mailedToken(ip: string): Promise<string> {
  const mail = once(mailServer, 'mail')
  requestPasswordReset(EMAIL, { ip })
  const [letter] = (await mail) as [string]
  assert.match(letter, /^To: .*<clerk@comp_nile\.example\.com>$/m)
  const parts = letter.split(/^--.*$/m).map(decoded)
  const token = /https:\/\/books\.example\.com\/forgot-password\?token=([0-9a-f]{64})/
  const found = parts.map((part) => token.exec(part)?.[1]).filter(Boolean)
  assert.equal(found.length, 2, 'The link must be in both the text and the HTML part.')
  return found[0] as string
}

function decoded(part: string): string {
  const [head = '', ...body] = part.trim().split('\n\n')
  const text = body.join('\n\n')
  if (/encoding: base64/i.test(head)) return Buffer.from(text, 'base64').toString()
  return text.replace(/=\n/g, '').replace(/=3D/g, '=')
}

describe('a forgotten password', () => {
  it('is replaced once through a mailed link, which ends every session', async () => {
    const first = await mailedToken('10.0.0.1')
    const second = await mailedToken('10.0.0.1')
    const session = signIn(CLERK)
    db.run(
      "UPDATE users SET failed_login_attempts = 5, locked_until = '2999-01-01T00:00:00.000Z' WHERE id = ?",
      CLERK,
    )

    assert.throws(() => resetPassword(second, 'short'), { message: /at least 8 characters/ })
    assert.throws(
      () => resetPassword(first, 'New-Pass-1'),
      EXPIRED,
      'A newer link must replace the older one.',
    )
    assert.throws(
      () => resetPassword(sha256(second), 'New-Pass-1'),
      EXPIRED,
      'The stored hash must not work as a token.',
    )
    assert.deepEqual(resetPassword(` ${second} `, 'New-Pass-1'), { success: true })

    assert.equal(getSession(session), null)
    assert.equal(login({ email: EMAIL, password: 'New-Pass-1' }).user.id, CLERK)
    assert.throws(() => resetPassword(second, 'New-Pass-2'), EXPIRED)
    assert.equal(db.get("SELECT user_id FROM audit_logs WHERE action = 'PASSWORD_RESET'")?.user_id, CLERK)
  })

  it('can be replaced without mail by a link from the console of the server', () => {
    for (const [name, password] of Object.entries({ CLERK: 'New-Pass-3', [EMAIL]: 'New-Pass-4' })) {
      const [link = '', ...others] = resetLinksFor(name)
      assert.deepEqual(others, [])
      resetPassword(link.split('token=')[1], password)
      assert.equal(login({ email: EMAIL, password }).user.id, CLERK)
    }
  })

  it('can be replaced by a platform administrator whom the company file lacks, and who has another name now', () => {
    separateFiles()
    updateRow('users', PLATFORM_ADMIN, { username: 'boss' }, centralDb)
    deleteCompanies(db, [], [PLATFORM_ADMIN])
    const [link = ''] = resetLinksFor('superadmin')
    resetPassword(link.split('token=')[1], 'New-Pass-4')
    assert.equal(login({ username: 'superadmin', password: 'New-Pass-4' }).user.id, PLATFORM_ADMIN)
  })

  it('cannot be replaced after 15 minutes', async () => {
    const token = await mailedToken('10.0.0.2')
    db.run(
      "UPDATE password_resets SET expires_at = datetime('now', '-1 second') WHERE token = ?",
      sha256(token),
    )
    assert.throws(() => resetPassword(token, 'New-Pass-1'), EXPIRED)
  })

  it('gives the same answer without an account, and sends at most three links', () => {
    delete process.env.QORVELIUM_SMTP_URL
    const count = () => db.get<{ n: number }>('SELECT COUNT(*) AS n FROM password_resets')?.n ?? 0
    const before = count()
    for (const email of [' ', 'nobody@example.com', {}, 'x'.repeat(100_000)])
      assert.deepEqual(requestPasswordReset(email), { success: true })
    assert.equal(count(), before)
    for (let i = 0; i < 4; i++) assert.deepEqual(requestPasswordReset(EMAIL), { success: true })
    assert.equal(count(), before + 3)
  })
})
