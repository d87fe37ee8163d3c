/** Runs the tests: all of them, or the files named. One process a file keeps their databases apart. */
import { runPrepared } from './prepared.ts'

const named = process.argv.slice(2)
const files = named.length > 0 ? named : ['{app,core,scripts,src,tests,web}/**/*.test.ts']
process.exit(runPrepared(['--test', '--test-timeout=120000', ...files]))
