import { enableCompileCache } from 'node:module'

enableCompileCache()
// Whatever the program writes holds a company's data: nobody else on this machine may read it.
process.umask(0o077)
const { resolveHostTimezone } = await import('../src/platform/hostTimezone.ts')
const { DesktopHost } = await import('./host.ts')
const { chromiumShell } = await import('./shell/chromiumShell.ts')
const { installedBrowser } = await import('./shell/installedBrowser.ts')

const executablePath = installedBrowser()
if (!executablePath) {
  console.error('The window needs Microsoft Edge, Google Chrome or Chromium, and none was found.')
  process.exit(1)
}
resolveHostTimezone()
const host = new DesktopHost(chromiumShell({ executablePath }))
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => void host.quit())
// What fails for one page must not take the program from the others, nor the server from the other workstations.
process.on('uncaughtException', (error) => console.error('[QORVELIUM Desktop] Unexpected error:', error))
// Whoever reads the log may leave before us.
for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {})
await host.start({ isHidden: process.argv.includes('--hidden') })
