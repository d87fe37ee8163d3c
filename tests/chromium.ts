import { spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { arch, platform } from 'node:os'
import { join } from 'node:path'
import { brotliDecompressSync } from 'node:zlib'
import { installedBrowser } from '../app/shell/installedBrowser.ts'

/** The browser for the tests: the one that `QORVELIUM_CHROMIUM` names, the packaged one, or an installed one. */
export function findChromium(): { executablePath: string; args: string[] } {
  const packaged = process.env.QORVELIUM_CHROMIUM ? undefined : unpacked()
  const executablePath = packaged ?? installedBrowser()
  if (!executablePath)
    throw new Error(
      'Pages are tested in a browser, and none was found. Install Chromium, Chrome or Edge, or name one in QORVELIUM_CHROMIUM.',
    )
  // An installed one would draw a page only once or twice a second after a few papers have been opened from it.
  return { executablePath, args: executablePath.startsWith(MODULES) ? [] : ['--disable-frame-rate-limit'] }
}

const MODULES = join(import.meta.dirname, '../node_modules')
const PACKAGE = join(MODULES, '@sparticuz/chromium')

/** The packaged browser, unpacked by whoever is first to need it. It is made for Linux on usual processors only. */
function unpacked(): string | undefined {
  if (platform() !== 'linux' || arch() !== 'x64' || !existsSync(PACKAGE)) return undefined
  const { version } = JSON.parse(readFileSync(join(PACKAGE, 'package.json'), 'utf8'))
  const cache = join(MODULES, '.cache')
  const home = join(cache, `browser-${version}`)
  const start = join(home, 'start')
  if (existsSync(start)) return start

  console.log('Unpacking the browser for the tests ...')
  mkdirSync(cache, { recursive: true })
  const draft = mkdtempSync(join(cache, 'chromium-draft-'))
  try {
    unpack(draft)
    renameSync(draft, home)
  } catch (error) {
    // Another run may have been faster.
    if (!existsSync(start)) throw error
  } finally {
    rmSync(draft, { recursive: true, force: true })
  }
  return start
}

/**
 * It brings the libraries that a bare system lacks; Arabic letters come from a font package. All finds each other wherever
 * the project is moved or copied to.
 */
function unpack(folder: string): void {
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
  <dir prefix="relative">../../dejavu-fonts-ttf/ttf</dir>
  <cachedir prefix="xdg">fontconfig</cachedir>
</fontconfig>
`,
  )
  const start = `#!/bin/sh
home=$(dirname "$0")
export LD_LIBRARY_PATH="$home/lib" FONTCONFIG_FILE="$home/fonts.conf"
exec "$home/chromium" "$@"
`
  writeFileSync(join(folder, 'start'), start, { mode: 0o755 })
}
