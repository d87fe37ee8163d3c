import { chmodSync, readdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import systray from 'systray2'
import type { MenuItem, TrayOptions } from './shell.ts'

/** The helper program of the library reports nothing if it cannot run. */
const START_TIMEOUT_MS = 5000

/** Shows the icon, and returns a function that removes it. */
export async function createTray({ icon, tooltip, items, iconRemoved }: TrayOptions): Promise<() => void> {
  makeHelpersExecutable()
  const SysTray = systray.default
  const entries = items.map((item) =>
    item === 'separator' ? SysTray.separator : { title: item.label, tooltip: '', run: item.run },
  )
  const tray = new SysTray({ menu: { icon, title: '', tooltip, items: entries } })
  await withinTime(tray.ready())
  await tray.onClick(({ item }) => void (item as Partial<MenuItem>).run?.())
  tray.onExit(iconRemoved)
  return () => void tray.kill(false)
}

async function withinTime(ready: Promise<void>): Promise<void> {
  let timer: NodeJS.Timeout | undefined
  const late = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error('The system shows no icon.')), START_TIMEOUT_MS)
  })
  await Promise.race([ready, late]).finally(() => clearTimeout(timer))
}

/**
 * The package contains its helpers without the executable bit, and its own attempt to set it fails. Windows
 * needs none.
 */
function makeHelpersExecutable(): void {
  if (process.platform === 'win32') return
  const folder = join(dirname(fileURLToPath(import.meta.resolve('systray2'))), 'traybin')
  for (const name of readdirSync(folder)) chmodSync(join(folder, name), 0o755)
}
