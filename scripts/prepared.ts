import { spawnSync } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

const cwd = join(import.meta.dirname, '..')

const ALIKE_EVERYWHERE = {
  // Whoever has named the folder of real books for his server keeps them: nothing here may write there.
  QORVELIUM_DATA_DIR: '',
  QORVELIUM_CENTRAL_DB_PATH: '',
  // In a locale without UTF-8 the browser gives every download the same name.
  LC_ALL: 'C.UTF-8',
  // Hundreds of processes load the same modules. Node keeps what it has made of them, and makes it anew after a change.
  NODE_COMPILE_CACHE: join(cwd, 'node_modules', '.cache', 'compiled'),
}

function run(args: string[], env: Record<string, string>): number {
  const surroundings = { ...process.env, ...ALIKE_EVERYWHERE, ...env }
  return spawnSync(process.execPath, args, { cwd, stdio: 'inherit', env: surroundings }).status ?? 1
}

/**
 * Runs Node once for each list of arguments, with homes of their own in which a prepared company stands. That
 * company is made once; every process starts with a copy of it. Gives the worst exit code.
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
