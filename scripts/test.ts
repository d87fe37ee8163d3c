/** Runs all tests, or those in the given files and folders. Each file has its own process and database. */
import { statSync } from 'node:fs'
import { findChromium } from '../tests/chromium.ts'
import { runPrepared } from './prepared.ts'

const named = process.argv.slice(2)
const files =
  named.length > 0
    ? named.map((path) =>
        statSync(path, { throwIfNoEntry: false })?.isDirectory() ? `${path}/**/*.test.ts` : path,
      )
    : ['{app,core,scripts,src,tests,web}/**/*.test.ts']

// Without a browser, every page test would fail separately, and late.
if (files.some((file) => file.includes('*') || file.includes('.browser.'))) {
  try {
    process.env.QORVELIUM_CHROMIUM = findChromium().executablePath
  } catch (error) {
    console.error((error as Error).message)
    process.exit(1)
  }
}
// Servers and other processes that tests start inherit this.
process.env.NODE_OPTIONS = `${process.env.NODE_OPTIONS ?? ''} --import ${import.meta.resolve('../tests/passwordCost.ts')}`
process.exit(runPrepared(['scripts/testRun.ts', ...files]))
