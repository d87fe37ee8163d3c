/** Runs the server for development: it restarts after each change, and pages are bundled again. */
import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { context } from 'esbuild'
import { buildOptions, bundles, copyFonts } from './build.ts'
import { packDiskPages } from './diskPages.ts'

copyFonts()
await packDiskPages(buildOptions())
for (const bundle of bundles()) await (await context(bundle)).watch()

const server = spawn(process.execPath, ['--watch', 'src/server.ts', ...process.argv.slice(2)], {
  cwd: join(import.meta.dirname, '..'),
  stdio: 'inherit',
})
// On Windows the console notifies the server itself, and a signal would kill it at once.
const passOn = (signal: NodeJS.Signals) => process.platform === 'win32' || server.kill(signal)
process.on('SIGINT', passOn).on('SIGTERM', passOn)
server.on('exit', (code) => process.exit(code ?? 0))
