/**
 * Loaded before every test file. Gives the process its own home folder with the prepared company, so that test files
 * can run in parallel and never touch real data.
 */
import { cpSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import './quietDatabase.ts'

const folder = mkdtempSync(join(tmpdir(), 'qorvelium-test-'))
// Spaces, Arabic letters and an ampersand, as in the folder names of users.
const home = join(folder, 'Nile & Sons شركة النيل للتجارة والتوزيع')
mkdirSync(join(home, 'data'), { recursive: true })
const template = process.env.QORVELIUM_TEST_TEMPLATE
if (template) cpSync(template, join(home, 'data', 'qorvelium.db'))

process.env.QORVELIUM_HOME = home
delete process.env.QORVELIUM_DATA_DIR
delete process.env.NODE_ENV

process.on('exit', () => {
  try {
    rmSync(folder, { recursive: true, force: true })
  } catch {
    // Windows keeps files that are still open; the system clears its temporary folder itself.
  }
})
