import { spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { arch, platform } from 'node:os'
import { join } from 'node:path'
import { brotliDecompressSync } from 'node:zlib'
import { installedBrowser } from '../app/shell/installedBrowser.ts'

/** The browser for tests: the one in `QORVELIUM_CHROMIUM`, or else the packaged one, or else an installed one. */
export function findChromium(): { executablePath: string; args: string[] } {
  const packaged = process.env.QORVELIUM_CHROMIUM ? undefined : unpacked()
  const executablePath = packaged ?? installedBrowser()
  if (!executablePath)
    throw new Error(
      'Pages are tested in a browser, and none was found. Install Chromium, Chrome or Edge, or name one in QORVELIUM_CHROMIUM.',
    )
  // The packaged browser starts faster without a process for graphics. An installed one draws a page only once or twice
  // a second after it has opened some printouts, unless its frame rate is unlimited.
  const isPackaged = executablePath.startsWith(MODULES)
  return { executablePath, args: [isPackaged ? '--in-process-gpu' : '--disable-frame-rate-limit'] }
}

const MODULES = join(import.meta.dirname, '../node_modules')
const PACKAGE = join(MODULES, '@sparticuz/chromium')

/** Unpacks the packaged browser at its first use. It only runs on Linux (x64). */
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
    // A parallel run may have unpacked it first.
    if (!existsSync(start)) throw error
  } finally {
    rmSync(draft, { recursive: true, force: true })
  }
  return start
}

/**
 * The package contains the libraries that a minimal system lacks, and a font package the Arabic letters. All paths are
 * relative, so the project can be moved or copied.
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
