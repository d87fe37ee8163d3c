import { spawnSync } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

const cwd = join(import.meta.dirname, '..')

const ALIKE_EVERYWHERE = {
  // The folder of real data may be configured in the environment. Tests must not write there.
  QORVELIUM_DATA_DIR: '',
  QORVELIUM_CENTRAL_DB_PATH: '',
  // Without a UTF-8 locale, the browser gives every download the same name.
  LC_ALL: 'C.UTF-8',
  // Hundreds of processes load the same modules, so Node caches their compiled code.
  NODE_COMPILE_CACHE: join(cwd, 'node_modules', '.cache', 'compiled'),
}

function run(args: string[], env: Record<string, string>): number {
  const surroundings = { ...process.env, ...ALIKE_EVERYWHERE, ...env }
  return spawnSync(process.execPath, args, { cwd, stdio: 'inherit', env: surroundings }).status ?? 1
}

/**
 * Runs Node once for each list of arguments. The prepared company is created once, and every process gets its own home
 * folder with a copy of it. Returns the highest exit code.
 */
export function runPrepared(...calls: string[][]): number {
  const folder = mkdtempSync(join(tmpdir(), 'qorvelium-template-'))
  try {
    const prepared = run(['tests/prepare.ts'], { QORVELIUM_HOME: folder })
    if (prepared !== 0) return prepared
    const env = { QORVELIUM_TEST_TEMPLATE: join(folder, 'data', 'qorvelium.db') }
    return Math.max(0, ...calls.map((args) => run(['--import', './tests/home.ts', ...args], env)))
  } finally {
    rmSync(folder, { recursive: true, force: true })
  }
}
