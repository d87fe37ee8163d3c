/*
 * Runs sign-in and backups against a local HTTP server that records what it receives and replies
 * with a prepared answer. A test sets the answer, calls the service, and compares the result and,
 * where it matters, the recorded request. The record is emptied before each test, but the answer
 * stays in force until it is replaced.
 */
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { after, beforeEach, it } from 'node:test'
import { hardwareFingerprintService } from '../../src/setup/fingerprint.ts'
import { fakeShell } from '../shell/fakeShell.ts'
import { BackupService } from './backups.ts'
import { desktopLogin } from './signIn.ts'

/** The requests that the server has received, and its next answer. */
const requests: { path?: string; authorization?: string; body: Record<string, unknown> }[] = []
/**
 * It has no initial value, so a test must set it before its first request reaches the server.
 */
let answer: { status?: number; text: string }

const server = createServer(async (req, res) => {
  // The server expects a JSON body in each request; an empty one would make the parsing throw
  // before anything is recorded.
  const body = JSON.parse((await req.toArray()).join(''))
  requests.push({ path: req.url, authorization: req.headers.authorization, body })
  res.writeHead(answer.status ?? 200).end(answer.text)
}).listen(0, '127.0.0.1')
// Port 0 lets the system choose a free port, which is known only once the server is listening.
await once(server, 'listening')
const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
after(() => server.close())
beforeEach(() => {
  // The array is emptied in place, because the request handler holds the same one.
  requests.length = 0
})
const answers = (reply: unknown, status?: number) => {
  answer = { status, text: JSON.stringify(reply) }
}

it('tells a page why signing in has failed', async () => {
  const credentials = { companyEmail: 'a', password: 'p', deviceInfo: { fingerprint: 'false' } }
  // Reduces a result to what is compared: the session after a success, otherwise the code and the
  // message.
  const codeOf = async (serverUrl = url) => {
    const result = await desktopLogin(serverUrl, credentials)
    return result.success ? result.data : [result.code, result.message]
  }
  answers({ success: true, data: { token: 't' } })
  assert.deepEqual(await codeOf(), { token: 't' })
  const { fingerprint } = hardwareFingerprintService.getDeviceFingerprint()
  const { deviceInfo } = (requests[0]?.body ?? {}) as Partial<typeof credentials>
  // The page has sent 'false' as its fingerprint, and the server must get the one determined here.
  assert.equal(deviceInfo?.fingerprint, fingerprint)

  answers({ success: false, message: 'مقفل', details: { code: 'LOCKED' } }, 400)
  assert.deepEqual(await codeOf(), ['LOCKED', 'مقفل'])
  // A body that claims success does not outweigh status 500. As it has neither code nor message,
  // the defaults apply.
  answers({ success: true }, 500)
  assert.deepEqual(await codeOf(), ['AUTH_FAILED', 'فشل تسجيل الدخول. يرجى التحقق من صحة البيانات المدخلة.'])
  // The status is 200 here, so only the body makes the answer invalid.
  answer = { text: '<html>' }
  assert.equal((await codeOf())[0 as never], 'INVALID_RESPONSE')
  // The request itself fails, so there is no answer to read. The cast is needed because `codeOf`
  // can also return a session, which has no index 0.
  assert.equal((await codeOf('http://127.0.0.1:9'))[0 as never], 'SERVER_UNREACHABLE')
})

it("backups are made by the server with the user's token, and refused for another workstation's data", async () => {
  const { shell, made } = fakeShell()
  const backups = new BackupService(shell, () => ({ url, isRemote: false }))
  // No choice has been set, so the dialog counts as cancelled.
  assert.deepEqual(await backups.createBackup('t'), { canceled: true, success: false })
  // The third recorded value holds the proposal. The dots around the folder name accept the path
  // separator of any system.
  assert.match(
    String(made.calls[0]?.[2]),
    /^.documents.QORVELIUM_Backup_\d{4}(-\d\d){2}_\d\d(-\d\d){2}\.qvlt$/,
  )
  assert.equal(requests.length, 0)

  made.choice = '/usb/a.qvlt'
  answers({ success: true, data: { filePath: made.choice, sizeBytes: 7 } })
  assert.deepEqual(await backups.createBackup('t'), {
    filePath: made.choice,
    sizeBytes: 7,
    success: true,
    canceled: false,
  })
  assert.deepEqual(requests[0], {
    path: '/api/storage/backup/create',
    authorization: 'Bearer t',
    body: { destinationPath: made.choice },
  })
  // A refusal by the server becomes a value, not a rejection, and each method reports it in its
  // own form.
  answers({ success: false, message: 'لا يمكن' }, 400)
  assert.deepEqual(await backups.validateBackup('t', '/a'), { valid: false, error: 'لا يمكن' })
  assert.deepEqual(await backups.restoreBackup('t', '/a'), { success: false, error: 'لا يمكن' })
  assert.deepEqual(await backups.restoreBackup('t', ''), {
    success: false,
    error: 'يرجى تحديد مسار ملف النسخة الاحتياطية.',
  })

  // Errors about a remote server name its host and port, so that the user knows which computer is
  // meant.
  const remote = new BackupService(shell, () => ({ url: 'http://pc-1:3000', isRemote: true }))
  await assert.rejects(remote.createBackup('t', '/a'), /\(pc-1:3000\)/)
  // Refused before a dialog opens, because the server's computer has other disks.
  for (const choose of [() => remote.chooseSavePath(), () => remote.chooseOpenPath()])
    await assert.rejects(choose, /\(pc-1:3000\)/)
  // One creation, one validation and one restoration make three. The restoration with an empty
  // path was refused without a request.
  assert.equal(requests.length, 3)
})
