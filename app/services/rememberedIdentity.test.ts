/*
 * Checks the life of a remembered identity on real files: it is saved encrypted, read back, and
 * dropped when it is unwanted or when the installation changes. The helpers build new objects over
 * the same folder at each call, so a step finds what the one before has left in the files, as
 * after a restart of the program.
 */
import assert from 'node:assert/strict'
import { existsSync, mkdtempSync, readFileSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, it } from 'node:test'
import { appPaths } from '../../src/db/paths.ts'
import { Installation } from './installation.ts'
import { RememberedIdentity } from './rememberedIdentity.ts'

const PERSON = { companyEmail: ' info@nile.example ', username: 'سلمى', rememberMe: true }
/**
 * What comes back lacks the spaces around the mail address, because `save` trims it before
 * encryption.
 */
const KNOWN = { companyEmail: 'info@nile.example', username: 'سلمى', rememberMe: true }

let folder: string
let programFile: string
beforeEach(() => {
  folder = mkdtempSync(join(appPaths().home, 'identity-'))
  programFile = join(folder, 'program')
  writeFileSync(programFile, '')
})
const file = () => join(folder, 'remembered-identity.json')
const installation = () => new Installation(folder, { programFile, isInstalled: true })
const identity = () => new RememberedIdentity(folder, installation())
const change = (path: string, members: object) =>
  writeFileSync(path, JSON.stringify({ ...JSON.parse(readFileSync(path, 'utf8')), ...members }))

it('remembers an identity in encrypted form, until the user no longer wants it', async () => {
  assert.equal(await identity().read(), null)
  assert.deepEqual(await identity().save(PERSON), { success: true, saved: true })
  assert.doesNotMatch(readFileSync(file(), 'utf8'), /nile|سلمى/)
  assert.deepEqual(await identity().read(), KNOWN)
  // The three refusals are a text in place of the boolean, a blank address without a user name,
  // and no argument at all. Each follows a successful save, so the missing file shows that it was
  // deleted.
  for (const refused of [
    { ...PERSON, rememberMe: 'true' },
    { companyEmail: ' ', rememberMe: true },
    undefined,
  ]) {
    await identity().save(PERSON)
    assert.deepEqual(await identity().save(refused), { success: true, saved: false })
    assert.equal(existsSync(file()), false)
  }
})

it('does not offer a remembered identity to another installation', async () => {
  await identity().save(PERSON)
  const id = installation().getInstallationId()
  // Whole seconds survive being stored as a file time, so the differences below are exactly 1000
  // and 1001 ms.
  const time = new Date(Math.trunc(Date.now() / 1000) * 1000)
  utimesSync(programFile, time, time)
  change(join(folder, 'installation.json'), { binaryMtime: time.getTime() - 1000 })
  assert.equal(installation().getInstallationId(), id)

  // One more millisecond than above yields a new id, and asking for it also deletes the remembered
  // identity.
  change(join(folder, 'installation.json'), { binaryMtime: time.getTime() - 1001 })
  assert.notEqual(installation().getInstallationId(), id)
  assert.equal(existsSync(file()), false)

  await identity().save(PERSON)
  // Here `read` itself has to notice that the stored id differs from the current one.
  change(join(folder, 'installation.json'), { installId: 'another' })
  assert.equal(await identity().read(), null)
  assert.equal(existsSync(file()), false)
  writeFileSync(join(folder, 'installation.json'), '{ damaged')
  assert.equal(installation().getInstallationId(), 'install_default')
})

it('leaves out values that cannot be decrypted here', async () => {
  await identity().save(PERSON)
  const { emailCipher } = JSON.parse(readFileSync(file(), 'utf8'))
  assert.equal(await identity().decryptIdentifier(emailCipher), KNOWN.companyEmail)
  assert.equal(await identity().decryptIdentifier('plain'), 'plain')
  // In turn: no text, a system cipher without a protection object, four parts, two parts, and a
  // ciphertext with a changed end.
  for (const text of [
    '',
    'dpapi:AAAA',
    `${emailCipher}:AA`,
    'gcm:AA:AA',
    `${emailCipher.slice(0, -6)}AAAA==`,
  ])
    assert.equal(await identity().decryptIdentifier(text), '', text)
  // A cipher that is present wins even if it cannot be decrypted, so the address is empty. The
  // empty user cipher lets the plain name through.
  change(file(), { emailCipher: 'dpapi:AAAA', userCipher: '', username: 'old' })
  assert.deepEqual(await identity().read(), { companyEmail: '', username: 'old', rememberMe: true })
})
