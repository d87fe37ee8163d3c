/** The server for whoever works on it: it starts again after each change, and pages are bundled anew. */
import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { context } from 'esbuild'
import { buildOptions, copyFonts } from './build.ts'
import { packDiskPages } from './diskPages.ts'

copyFonts()
await packDiskPages(buildOptions())
const pages = await context(buildOptions())
await pages.watch()

const server = spawn(process.execPath, ['--watch', 'src/server.ts', ...process.argv.slice(2)], {
  cwd: join(import.meta.dirname, '..'),
  stdio: 'inherit',
})
for (const signal of ['SIGINT', 'SIGTERM'] as const) process.on(signal, () => server.kill(signal))
server.on('exit', (code) => process.exit(code ?? 0))
