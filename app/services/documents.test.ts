import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { it } from 'node:test'
import { appPaths } from '../../src/db/paths.ts'
import { fakeShell } from '../shell/fakeShell.ts'
import { exportPdf, printHtml, saveFileDialog } from './documents.ts'

const target = join(mkdtempSync(join(appPaths().home, 'saved-')), 'x.pdf')

it('opens a document in the PDF viewer, or prints it on the named printer', async () => {
  const { shell, made } = fakeShell()
  const { filePath = '' } = await printHtml(shell, '<p>', { defaultFileName: 'a/b:c.PDF', silent: true })
  assert.match(basename(filePath), /^a_b_c_\d+\.pdf$/)
  assert.equal(readFileSync(filePath, 'utf8'), '%PDF false <p>')
  assert.match((await printHtml(shell, '<p>')).filePath ?? '', /document_\d+\.pdf$/)

  await printHtml(shell, '<p>', { silent: true, deviceName: 'HP', landscape: 1 })
  assert.deepEqual(made.calls.at(-1), ['printPdf', '%PDF true <p>', 'HP'])
})

it('offers to save a document if there is no PDF viewer', async () => {
  const { shell, made } = fakeShell({ open: () => Promise.reject(new Error('none')) })
  const { success, error, tempFilePath = '' } = await printHtml(shell, '<p>')
  assert.deepEqual([success, error], [false, 'تعذر فتح عارض PDF في النظام: none'])
  made.choice = target
  assert.deepEqual(await printHtml(shell, '<p>'), { success: true, filePath: target, saved: true })
  assert.deepEqual(readFileSync(target), readFileSync(tempFilePath))
})

it("writes a page's file to the path that the user chooses", async () => {
  const { shell, made } = fakeShell()
  const file = { defaultFileName: 'قائمة.xlsx', bufferBase64: Buffer.from('PK').toString('base64') }
  assert.deepEqual(await exportPdf(shell, '<p>'), { canceled: true })
  assert.deepEqual(await saveFileDialog(shell, file), { canceled: true })
  assert.equal(made.calls.at(-1)?.[2], join('/downloads', 'قائمة.xlsx'))
  made.choice = target
  assert.deepEqual(await saveFileDialog(shell, file), {
    canceled: false,
    filePath: target,
    fileName: 'x.pdf',
  })
  assert.equal(readFileSync(target, 'utf8'), 'PK')
  await assert.rejects(saveFileDialog(shell), /no content/)
})
