import { existsSync, type FSWatcher, watch } from 'node:fs'
import { basename, extname, join } from 'node:path'
import type { DesktopWindow } from './shell/shell.ts'

type Change = 'style' | 'page' | 'server' | 'desktop'

/** Changes during this time are ignored, because starting the program touches files. */
const QUIET_START_MS = 2500
/** Operating systems report one change several times. Repeats within this time are ignored. */
const REPEAT_MS = 40
/** A change is applied once no other of its kind has followed for this long. */
const DEBOUNCE_MS: Record<Change, number> = { style: 80, page: 120, server: 250, desktop: 400 }

const PAGE_FILES = ['.html', '.js', '.json', '.svg', '.png', '.jpg']
const SERVER_FILES = ['.ts', '.sql', '.json']

/** Shows changes of source files in the running window during development. */
export class DevWatcher {
  readonly #window: DesktopWindow
  readonly #onRestartServer: () => Promise<void>
  readonly #onRelaunchApp: () => Promise<void>
  readonly #folders: [folder: string, kindOf: (name: string) => Change | undefined][]
  readonly #timers: Partial<Record<Change, NodeJS.Timeout>> = {}
  #watchers: FSWatcher[] = []
  #isRestartingServer = false
  #startedAt = 0
  #last = { name: '', time: 0 }

  constructor(
    window: DesktopWindow,
    appRoot: string,
    onRestartServer: () => Promise<void>,
    onRelaunchApp: () => Promise<void>,
  ) {
    this.#window = window
    this.#onRestartServer = onRestartServer
    this.#onRelaunchApp = onRelaunchApp
    this.#folders = [
      [join(appRoot, 'public'), pageChange],
      [join(appRoot, 'src'), serverChange],
      [import.meta.dirname, desktopChange],
    ]
  }

  start(): void {
    this.#startedAt = Date.now()
    for (const [folder, kindOf] of this.#folders) {
      if (!existsSync(folder)) continue
      this.watchDirectory(folder, (_, name) => {
        const kind = kindOf(name)
        if (kind) this.#schedule(kind, name)
      })
    }
    console.log(`[DevWatcher] Watching ${this.#folders.map(([folder]) => folder).join(', ')}`)
  }

  stop(): void {
    for (const watcher of this.#watchers) watcher.close()
    this.#watchers = []
  }

  watchDirectory(folder: string, changed: (event: string, name: string) => void): void {
    try {
      const watcher = watch(folder, { recursive: true }, (event, file) => {
        const name = file?.replaceAll('\\', '/')
        if (name && this.#isNew(name)) changed(event, name)
      })
      watcher.on('error', (error) => console.warn('[DevWatcher] Watching has failed:', error.message))
      this.#watchers.push(watcher)
    } catch (error) {
      console.warn('[DevWatcher] Could not watch directory', folder, (error as Error).message)
    }
  }

  #isNew(name: string): boolean {
    const time = Date.now()
    if (time - this.#startedAt < QUIET_START_MS) return false
    if (name === this.#last.name && time - this.#last.time < REPEAT_MS) return false
    this.#last = { name, time }
    return true
  }

  #schedule(kind: Change, name: string): void {
    const apply = {
      style: () => this.#window.run(refreshStyles, basename(name)),
      page: () => this.#window.reload(),
      server: () => this.#restartServer(),
      desktop: this.#onRelaunchApp,
    }[kind]
    clearTimeout(this.#timers[kind])
    this.#timers[kind] = setTimeout(() => {
      // Fails if the window has been closed. It loads everything again when it is reopened.
      apply().catch((error: Error) => console.warn(`[DevWatcher] ${name}:`, error.message))
    }, DEBOUNCE_MS[kind])
  }

  async #restartServer(): Promise<void> {
    if (this.#isRestartingServer) return
    this.#isRestartingServer = true
    try {
      await this.#onRestartServer()
      await this.#window.reload()
    } catch (error) {
      console.error('[DevWatcher] Error during server restart:', (error as Error).message)
    } finally {
      this.#isRestartingServer = false
    }
  }
}

function pageChange(name: string): Change | undefined {
  if (/downloads\/|\.tmp|~|\.blockmap$/.test(name)) return undefined
  const kind = extname(name).toLowerCase()
  if (kind === '.css') return 'style'
  return PAGE_FILES.includes(kind) ? 'page' : undefined
}

const serverChange = (name: string): Change | undefined =>
  SERVER_FILES.includes(extname(name).toLowerCase()) ? 'server' : undefined

const desktopChange = (name: string): Change | undefined =>
  extname(name) === '.ts' && !/dist|node_modules|\.log|devWatcher/.test(name) ? 'desktop' : undefined

/** Runs in the page. Loads the style sheets again without reloading the page, so that typed input stays. */
function refreshStyles(name: string): void {
  for (const link of document.querySelectorAll<HTMLLinkElement>('link[rel=stylesheet][href]'))
    link.href = `${link.href.split('?')[0]}?dev_hmr=${Date.now()}`
  let badge = document.getElementById('dev-hmr-toast')
  if (!badge) {
    badge = document.createElement('div')
    badge.id = 'dev-hmr-toast'
    badge.style.cssText = `position: fixed; bottom: 12px; left: 12px; z-index: 2147483647; padding: 6px 12px;
      border-radius: 8px; background: #0b1f44; color: #fff; font: 12px sans-serif; pointer-events: none`
    document.body.append(badge)
  }
  badge.textContent = `⚡ HMR: تم تحديث التنسيق (${name})`
  for (const fading of badge.getAnimations()) fading.cancel()
  badge.animate({ opacity: [1, 1, 0] }, { duration: 2000, fill: 'forwards' })
}
