/*
 * Assembles the desktop shell from the functions of its neighbouring modules. The profile is
 * claimed as soon as the shell is built, while the window and the tray come into being on request
 * and are kept here so that `close` can end them. `quit` and `relaunch` only leave the process and
 * do not call `close`.
 */
import { spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { LaunchOptions } from 'playwright-core'
import { startProgram } from './childProgram.ts'
import { ChromiumWindow } from './chromiumWindow.ts'
import { knownFolders } from './folders.ts'
import { loginItemOf } from './loginItem.ts'
import { openWithSystem } from './open.ts'
import { choosePath } from './pathDialogs.ts'
import { PdfRenderer } from './pdfRenderer.ts'
import { printPdf } from './printer.ts'
import { claimProfile } from './profile.ts'
import { textProtection } from './protection.ts'
import type { DesktopShell } from './shell.ts'
import { createTray } from './tray.ts'

/**
 * This module lies two folders below the root.
 */
const ROOT = join(import.meta.dirname, '../..')
const PROGRAM = join(ROOT, 'app', 'main.ts')

interface Options {
  executablePath: string
  /** For tests, which have no screen. */
  headless?: boolean
  /** Replaces `process.exit` in tests, which continue afterwards. */
  exit?: () => void
}

/** The desktop shell, built from an installed browser and tools of the operating system. */
export function chromiumShell({
  executablePath,
  headless = false,
  exit = process.exit,
}: Options): DesktopShell {
  const folders = knownFolders()
  const profile = claimProfile(folders.userData)
  // The window and the PDF renderer share these options. By default the driver closes the browser
  // on such signals; switched off, they leave the shutdown to the program. `getuid` does not exist
  // on Windows, where the comparison therefore holds.
  const browser: LaunchOptions = {
    executablePath,
    headless,
    // Chromium does not start in its sandbox as the super-user.
    chromiumSandbox: !headless && process.getuid?.() !== 0,
    handleSIGINT: false,
    handleSIGTERM: false,
    handleSIGHUP: false,
  }
  // PDF files are rendered without a visible window even when the main window has one.
  const renderer = new PdfRenderer({ ...browser, headless: true })
  let window: ChromiumWindow | undefined
  let removeTray: (() => void) | undefined

  // A `.git` entry in the root marks a working copy, which does not count as installed.
  return {
    folders,
    isInstalled: !existsSync(join(ROOT, '.git')),
    programFile: PROGRAM,
    loginItem: loginItemOf(PROGRAM),
    protection: textProtection,
    choosePath,
    printPdf,
    startProgram,
    open: openWithSystem,
    // A bare reference to the method would lose its `this`.
    renderPdf: (html, layout) => renderer.render(html, layout),
    createWindow(options) {
      const shell = { choosePath, printPdf, folders }
      // No browser starts yet; the window launches it when it first loads a page.
      window = new ChromiumWindow(options, { shell, browser, profileFolder: profile.folder })
      return window
    },
    async createTray(options) {
      removeTray = await createTray(options)
    },
    async close() {
      // Tray and window may never have been created. The profile is released last, so that it
      // stays claimed while a browser is still closing.
      removeTray?.()
      await Promise.all([window?.close(), renderer.close()])
      profile.release()
    },
    quit: () => exit(),
    relaunch() {
      // `execArgv` repeats the flags with which Node itself was started. The program's own
      // arguments are not passed on.
      const command = [...process.execArgv, PROGRAM]
      // Detached and no longer referenced, the new process can outlive this one, which ends right
      // afterwards.
      spawn(process.execPath, command, { stdio: 'inherit', detached: true, windowsHide: true }).unref()
      exit()
    },
  }
}
