/*
 * Stands in for the desktop in tests, so that no real window, dialog or program opens. Most shell
 * and window methods append their name and arguments to one shared list, `made.calls`, which
 * therefore keeps the order of calls across both. Creating a window or a tray stores its options
 * in `made` instead, where a test can reach them.
 */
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
  // Each fake gets a new folder, so two of them in one test share no files. The home folder must
  // already exist.
  const folder = mkdtempSync(join(appPaths().home, 'desktop-'))
  const calls: unknown[][] = []
  // `recordCall('open')('a')` adds `['open', 'a']` to the list and resolves to undefined.
  const recordCall =
    (name: string) =>
    async (...args: unknown[]) =>
      void calls.push([name, ...args])
  const made = {
    calls,
    /** The user's answer to the next file dialog. */
    choice: undefined as string | undefined,
    window: undefined as WindowOptions | undefined,
    tray: undefined as TrayOptions | undefined,
  }
  // `changes` is spread in last, so an override replaces the method of the same name, and its
  // calls are then listed only if it adds them itself.
  const shell: DesktopShell = {
    folders: {
      userData: folder,
      temporary: folder,
      downloads: '/downloads',
      documents: async () => '/documents',
    },
    isInstalled: true,
    programFile: import.meta.filename,
    loginItem: { isOn: async () => false, turnOn: recordCall('turnOn'), turnOff: recordCall('turnOff') },
    createWindow(options) {
      made.window = options
      return fakeWindow(options, recordCall)
    },
    async createTray(options) {
      made.tray = options
    },
    async choosePath(kind, { title, proposal }) {
      calls.push([kind, title, proposal])
      // Read at the time of the call and not reset, so one choice answers later dialogs too.
      return made.choice
    },
    // The bytes carry the arguments, so a test can read them back: `<p>` in landscape gives `%PDF
    // true <p>`.
    renderPdf: async (html, { landscape }) => Buffer.from(`%PDF ${landscape} ${html}`),
    printPdf: async (pdf, deviceName) => void calls.push(['printPdf', String(pdf), deviceName]),
    open: recordCall('open'),
    startProgram({ file, env }) {
      calls.push(['startProgram', file, env.PORT])
      return { stop: recordCall('stop') }
    },
    close: recordCall('close'),
    relaunch: recordCall('relaunch'),
    quit: recordCall('quit'),
    ...changes,
  }
  return { shell, folder, made }
}

function fakeWindow(
  { state, events }: WindowOptions,
  recordCall: (name: string) => (...args: unknown[]) => Promise<void>,
): DesktopWindow {
  // Methods write to this constant and not to `this`, so they also work when passed on without
  // their object.
  const window = {
    address: '',
    isVisible: false,
    state,
    async load(address: string) {
      await recordCall('load')(address)
      window.address = address
    },
    async show() {
      window.isVisible = true
    },
    async hide() {
      window.isVisible = false
      // Comes after the change of `isVisible`, so that the handler finds the window already
      // hidden.
      events.closed()
    },
    reload: recordCall('reload'),
    minimize: recordCall('minimize'),
    toggleMaximized: recordCall('toggleMaximized'),
    run: recordCall('run'),
    print: recordCall('print'),
    clearCache: recordCall('clearCache'),
  }
  return window
}
