import { mkdtempSync } from 'node:fs'
import { join } from 'node:path'
import { appPaths } from '../../src/db/paths.ts'
import type { DesktopShell, DesktopWindow, TrayOptions, WindowOptions } from './shell.ts'

/**
 * A fixed port, for servers that are started and stopped during a test. Operating systems assign free ports
 * from 32768 up, so no other server gets this one.
 */
export const OWN_PORT = 20_000 + (process.pid % 10_000)

/** A desktop for tests. It records all calls, and answers file dialogs with `choice`. */
export function fakeShell(changes: Partial<DesktopShell> = {}) {
  const folder = mkdtempSync(join(appPaths().home, 'desktop-'))
  const asked: unknown[][] = []
  const note =
    (name: string) =>
    async (...args: unknown[]) =>
      void asked.push([name, ...args])
  const made = {
    asked,
    /** The user's answer to the next file dialog. */
    choice: undefined as string | undefined,
    window: undefined as WindowOptions | undefined,
    tray: undefined as TrayOptions | undefined,
  }
  const shell: DesktopShell = {
    folders: {
      userData: folder,
      temporary: folder,
      downloads: '/downloads',
      documents: async () => '/documents',
    },
    isInstalled: true,
    programFile: import.meta.filename,
    loginItem: { isOn: async () => false, turnOn: note('turnOn'), turnOff: note('turnOff') },
    createWindow(options) {
      made.window = options
      return fakeWindow(options, note)
    },
    async createTray(options) {
      made.tray = options
    },
    async choosePath(kind, { title, proposal }) {
      asked.push([kind, title, proposal])
      return made.choice
    },
    renderPdf: async (html, { landscape }) => Buffer.from(`%PDF ${landscape} ${html}`),
    printPdf: async (pdf, deviceName) => void asked.push(['printPdf', String(pdf), deviceName]),
    open: note('open'),
    startProgram({ file, env }) {
      asked.push(['startProgram', file, env.PORT])
      return { stop: note('stop') }
    },
    close: note('close'),
    relaunch: note('relaunch'),
    quit: note('quit'),
    ...changes,
  }
  return { shell, folder, made }
}

function fakeWindow(
  { state, events }: WindowOptions,
  note: (name: string) => (...args: unknown[]) => Promise<void>,
): DesktopWindow {
  const window = {
    address: '',
    isVisible: false,
    state,
    async load(address: string) {
      await note('load')(address)
      window.address = address
    },
    async show() {
      window.isVisible = true
    },
    async hide() {
      window.isVisible = false
      events.closed()
    },
    reload: note('reload'),
    minimize: note('minimize'),
    toggleMaximized: note('toggleMaximized'),
    run: note('run'),
    print: note('print'),
    clearCache: note('clearCache'),
  }
  return window
}
