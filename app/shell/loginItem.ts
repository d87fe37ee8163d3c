/*
 * Registers a program to start at sign-in, through a registry value on Windows and through a file
 * on other systems. `loginItemOf` picks the mechanism and gives it a function that builds the
 * command, because the arguments are known only when `turnOn` is called. No state is kept in
 * memory: `isOn` asks the registry or the disk each time.
 */
import { execFile } from 'node:child_process'
import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { promisify } from 'node:util'
import { escapeHtml } from '../../core/text.ts'
import type { LoginItem } from './shell.ts'

const run = promisify(execFile)

const NAME = 'QORVELIUM'

/** Starts a program when its user signs in to the operating system. */
export function loginItemOf(programFile: string): LoginItem {
  // Uses the full path of the running executable, so that the start does not depend on PATH.
  const command = (args: readonly string[]) => [process.execPath, programFile, ...args]
  if (process.platform === 'win32') return registryLoginItem(command)
  return process.platform === 'darwin'
    ? fileLoginItem(MAC_FILE, macText, command)
    : fileLoginItem(LINUX_FILE, linuxText, command)
}

type CommandOf = (args: readonly string[]) => string[]

const RUN_KEY = String.raw`HKCU\Software\Microsoft\Windows\CurrentVersion\Run`

function registryLoginItem(command: CommandOf): LoginItem {
  const reg = (action: string, ...args: string[]) =>
    run('reg', [action, RUN_KEY, '/v', NAME, ...args], { windowsHide: true })
  // `reg query` fails if the value is missing, which means off. Any other failure also reads as
  // off.
  const isOn = () =>
    reg('query').then(
      () => true,
      () => false,
    )
  return {
    isOn,
    async turnOn(args) {
      // Without "conhost --headless" the program would open a console window.
      const quoted = ['conhost.exe', '--headless', ...command(args).map((part) => `"${part}"`)]
      // `/f` replaces an existing value without a question, which nobody could answer here.
      await reg('add', '/t', 'REG_SZ', '/d', quoted.join(' '), '/f')
    },
    async turnOff() {
      // `reg delete` fails on a missing value, so an item that is already off is left alone.
      if (await isOn()) await reg('delete', '/f')
    },
  }
}

function fileLoginItem(file: string, textOf: (command: string[]) => string, command: CommandOf): LoginItem {
  return {
    isOn: async () => existsSync(file),
    async turnOn(args) {
      // The folder may be missing in a new user account, and writing the file would then fail.
      mkdirSync(dirname(file), { recursive: true })
      writeFileSync(file, textOf(command(args)))
    },
    // With `force`, a missing file is no error.
    turnOff: async () => rmSync(file, { force: true }),
  }
}

const LINUX_FILE = join(
  process.env.XDG_CONFIG_HOME || join(homedir(), '.config'),
  'autostart',
  'qorvelium.desktop',
)
/**
 * Quotes keep a path with spaces in one piece. Inside them, a quote, backslash, dollar sign or
 * backtick (`\x60`) gets a backslash: `a$b` becomes `"a\$b"`.
 */
const linuxText = (command: string[]): string => `[Desktop Entry]
Type=Application
Name=${NAME}
Exec=${command.map((part) => `"${part.replace(/["\\$\x60]/g, '\\$&')}"`).join(' ')}
`

const MAC_FILE = join(homedir(), 'Library', 'LaunchAgents', 'qorvelium.plist')
/**
 * Paths may contain `&` or `<`, which have a meaning in XML, so each part is escaped.
 */
const macText = (command: string[]): string => `<?xml version="1.0" encoding="UTF-8"?>
<plist version="1.0"><dict>
<key>Label</key><string>${NAME}</string>
<key>ProgramArguments</key><array>${command.map((part) => `<string>${escapeHtml(part)}</string>`).join('')}</array>
<key>RunAtLoad</key><true/>
</dict></plist>
`
