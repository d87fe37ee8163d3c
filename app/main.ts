import { enableCompileCache } from 'node:module'

enableCompileCache()
// Files of this program contain company data, so other users of this machine must not read them.
process.umask(0o077)
const { resolveHostTimezone } = await import('../src/platform/hostTimezone.ts')
const { DesktopApp } = await import('./desktopApp.ts')
const { chromiumShell } = await import('./shell/chromiumShell.ts')
const { installedBrowser } = await import('./shell/installedBrowser.ts')

const executablePath = installedBrowser()
if (!executablePath) {
  console.error('The window needs Microsoft Edge, Google Chrome or Chromium, and none was found.')
  process.exit(1)
}
resolveHostTimezone()
const app = new DesktopApp(chromiumShell({ executablePath }))
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => void app.quit())
// An error in one page must end neither the program nor its server, which other workstations use.
process.on('uncaughtException', (error) => console.error('[QORVELIUM Desktop] Unexpected error:', error))
// The process that reads the log may end first. Writing to it must not raise an error then.
for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {})
await app.start({ isHidden: process.argv.includes('--hidden') })
