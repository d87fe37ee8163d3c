/**
 * Runs the npm commands. It has to work with every version of Node, so it is plain JavaScript without
 * dependencies: it lets `packages.js` install missing packages, then starts the version of Node that the project contains.
 */
import { spawn } from 'node:child_process'
import { createRequire } from 'node:module'
import { constants } from 'node:os'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { preparePackages } from './packages.js'

const root = join(dirname(fileURLToPath(import.meta.url)), '..')
const parent = process.ppid
const isWindows = process.platform === 'win32'

/**
 * Runs a program in the project folder and resolves with its exit code. Signals of the user are passed on to
 * it.
 */
function run(program, args, env = {}, cwd = root) {
  const child = spawn(program, args, { cwd, stdio: 'inherit', env: { ...process.env, ...env } })
  // On Windows the console notifies all of its programs. A signal passed on would kill this one at once, and
  // so would the end of the current process.
  const forward = (signal) => isWindows || child.kill(signal)
  const signals = ['SIGINT', isWindows ? 'SIGHUP' : 'SIGTERM']
  for (const signal of signals) process.on(signal, forward)
  // Killing npm by its process id has to stop the server too, but npm does not pass that on.
  setInterval(() => process.ppid === parent || forward('SIGTERM'), 1000).unref()
  return new Promise((resolve, reject) => {
    child.on('error', reject)
    child.on('exit', (code, signal) => {
      for (const heard of signals) process.off(heard, forward)
      resolve(code ?? 128 + constants.signals[signal])
    })
  })
}

/** The script behind a command of an installed package. */
function command(name, bin) {
  const manifest = createRequire(import.meta.url)(join(root, 'node_modules', name, 'package.json'))
  return join(root, 'node_modules', name, manifest.bin[bin])
}

async function inOrder(...steps) {
  for (const step of steps) {
    const code = await step()
    if (code !== 0) return code
  }
  return 0
}

const [task = 'start', ...args] = process.argv.slice(2)
const node = await preparePackages(task, run)
const build = () => run(node, ['scripts/build.ts'])

/** Checks of the whole project, which are skipped if only some tests are to run. */
const checks = [
  () => run(node, [command('typescript', 'tsc'), '--noEmit']),
  () => run(node, [command('@biomejs/biome', 'biome'), 'check', '--error-on-warnings']),
]

/** The file into which the server is bundled for tests. Without it, they start the server from its modules. */
const testServer = { QORVELIUM_TEST_SERVER: join(root, 'node_modules', '.cache', 'server.js') }

const tasks = {
  start: () => inOrder(build, () => run(node, ['src/server.ts', ...args])),
  desktop: () => inOrder(build, () => run(node, ['app/main.ts', ...args])),
  dev: () => run(node, ['scripts/dev.ts', ...args], { NODE_ENV: 'development' }),
  bench: () => run(node, ['--expose-gc', 'scripts/bench.ts', ...args]),
  permissions: () => run(node, ['scripts/permissions.ts']),
  seed: () => run(node, ['scripts/seed.ts', ...args]),
  clean: () => run(node, ['scripts/clean.ts', ...args]),
  password: () => run(node, ['scripts/password.ts', ...args]),
  test: () =>
    inOrder(
      build,
      ...(args.length > 0 ? [] : checks),
      () => run(node, ['scripts/testServer.ts'], testServer),
      () => run(node, ['scripts/test.ts', ...args], testServer),
    ),
}

if (!Object.hasOwn(tasks, task)) {
  console.error(`Unknown command "${task}". There are: ${Object.keys(tasks).join(', ')}.`)
  process.exit(2)
}
process.exit(await tasks[task]())
