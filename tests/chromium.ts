import { spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { arch, platform } from 'node:os'
import { delimiter, join } from 'node:path'
import { brotliDecompressSync } from 'node:zlib'

const COMMANDS = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'microsoft-edge']

/** Where browsers are installed that no command leads to. */
const USUAL_PLACES: Partial<Record<NodeJS.Platform, string[]>> = {
  win32: [process.env.ProgramFiles, process.env['ProgramFiles(x86)'], process.env.LOCALAPPDATA].flatMap(
    (folder) =>
      folder
        ? ['Microsoft\\Edge\\Application\\msedge.exe', 'Google\\Chrome\\Application\\chrome.exe'].map(
            (file) => join(folder, file),
          )
        : [],
  ),
  darwin: [
    '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
    '/Applications/Microsoft Edge.app/Contents/MacOS/Microsoft Edge',
    '/Applications/Chromium.app/Contents/MacOS/Chromium',
  ],
}

/** The browser for the tests: the one that `QORVELIUM_CHROMIUM` names, an installed one, or the packaged one. */
export function findChromium(): { executablePath: string } {
  const named = process.env.QORVELIUM_CHROMIUM
  if (named && !existsSync(named)) throw new Error(`There is no browser at QORVELIUM_CHROMIUM: ${named}`)
  const executablePath = named || installed() || unpacked()
  if (executablePath) return { executablePath }
  throw new Error(
    'Pages are tested in a browser, and none was found. Install Chromium, Chrome or Edge, or name one in QORVELIUM_CHROMIUM.',
  )
}

function installed(): string | undefined {
  const folders = (process.env.PATH ?? '').split(delimiter)
  const commands = folders.flatMap((folder) => COMMANDS.map((name) => join(folder, name)))
  return [...commands, ...(USUAL_PLACES[platform()] ?? [])].find((file) => existsSync(file))
}

const MODULES = join(import.meta.dirname, '../node_modules')
const PACKAGE = join(MODULES, '@sparticuz/chromium')

/** The packaged browser, unpacked by whoever is first to need it. It is made for Linux on usual processors only. */
function unpacked(): string | undefined {
  if (platform() !== 'linux' || arch() !== 'x64' || !existsSync(PACKAGE)) return undefined
  const { version } = JSON.parse(readFileSync(join(PACKAGE, 'package.json'), 'utf8'))
  const cache = join(MODULES, '.cache')
  const home = join(cache, `chromium-${version}`)
  const start = join(home, 'start')
  if (existsSync(start)) return start

  console.log('Unpacking the browser for the tests ...')
  mkdirSync(cache, { recursive: true })
  const draft = mkdtempSync(join(cache, 'chromium-draft-'))
  try {
    unpack(draft, home)
    renameSync(draft, home)
  } catch (error) {
    // Another run may have been faster.
    if (!existsSync(start)) throw error
  } finally {
    rmSync(draft, { recursive: true, force: true })
  }
  return start
}

/** It brings the libraries that a bare system lacks; Arabic letters come from a font package. */
function unpack(folder: string, home: string): void {
  const read = (name: string) => brotliDecompressSync(readFileSync(join(PACKAGE, 'bin', name)))
  writeFileSync(join(folder, 'chromium'), read('chromium.br'), { mode: 0o755 })
  for (const name of ['al2023.tar.br', 'swiftshader.tar.br']) {
    const { status, stderr, error } = spawnSync('tar', ['-x', '-C', folder], { input: read(name) })
    if (status !== 0) throw error ?? new Error(`${name}: ${stderr}`)
  }
  writeFileSync(
    join(folder, 'fonts.conf'),
    `<?xml version="1.0"?>
<!DOCTYPE fontconfig SYSTEM "fonts.dtd">
<fontconfig>
  <dir>${join(MODULES, 'dejavu-fonts-ttf/ttf')}</dir>
  <cachedir>${join(home, 'fonts')}</cachedir>
</fontconfig>
`,
  )
  const start = `#!/bin/sh
export LD_LIBRARY_PATH="${home}/lib" FONTCONFIG_FILE="${home}/fonts.conf"
exec "${home}/chromium" "$@"
`
  writeFileSync(join(folder, 'start'), start, { mode: 0o755 })
}
