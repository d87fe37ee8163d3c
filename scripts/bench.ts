/** Runs the benchmarks, which are the files `*.bench.ts`: all of them, or only the given files. */
import { globSync } from 'node:fs'
import { join } from 'node:path'
import { runPrepared } from './prepared.ts'

const named = process.argv.slice(2)
const files =
  named.length > 0
    ? named
    : globSync('{core,src,web}/**/*.bench.ts', { cwd: join(import.meta.dirname, '..') })
process.exit(runPrepared(...files.sort().map((file) => [file])))
