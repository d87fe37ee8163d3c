/**
 * Runs the npm commands. It has to work with every version of Node, so it is plain JavaScript without
 * dependencies: it installs missing packages, then starts the version of Node that the project contains.
 */
import { spawn } from 'node:child_process'
import { closeSync, existsSync, openSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { createRequire } from 'node:module'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'

const root = join(dirname(fileURLToPath(import.meta.url)), '..')
const parent = process.ppid
const isWindows = process.platform === 'win32'

/**
 * Runs a program in the project folder and resolves with its exit code. Signals of the user are passed on to
 * it.
 */
function run(program, args, env = {}) {
  const child = spawn(program, args, { cwd: root, stdio: 'inherit', env: { ...process.env, ...env } })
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
      resolve(code ?? (signal === 'SIGINT' ? 130 : 1))
    })
  })
}

/**
 * Whether the packages that a task needs on this platform are installed in the versions that `package-lock.json`
 * names. Dates do not tell, because an unpacked update can be older than the last installation. The project's own
 * version of Node may be missing if the one that runs this script is as new.
 */
function isComplete() {
  const { packages } = JSON.parse(readFileSync(join(root, 'package-lock.json'), 'utf8'))
  const isFor = (names, own) => !names || [names].flat().includes(own)
  const isReplaced = (place, version) =>
    /\/node-(bin-)?(linux|win|darwin)-/.test(place) &&
    !existsSync(join(root, place)) &&
    Number.parseInt(process.versions.node, 10) >= Number.parseInt(version, 10)
  return Object.entries(packages).every(
    ([place, { version, os, cpu, libc, dev }]) =>
      !place ||
      libc ||
      (dev && task !== 'test') ||
      isReplaced(place, version) ||
      !isFor(os, process.platform) ||
      !isFor(cpu, process.arch) ||
      installedVersion(place) === version,
  )
}

function installedVersion(place) {
  try {
    return JSON.parse(readFileSync(join(root, place, 'package.json'), 'utf8')).version
  } catch {
    // It is missing, or npm was ended while it wrote the package.
  }
}

async function install() {
  if (isComplete()) return
  console.log('Installing what the project needs (a minute at the first start) ...')
  const npm = process.env.npm_execpath
  if (!npm) {
    console.error('Call this through npm, which has to install something first: npm start, npm test.')
    process.exit(2)
  }
  if (isWindows && databaseEngines().some(isInUse)) {
    console.error(
      'There is an update, but the program is running. End the program in the tray first, then start again.',
    )
    process.exit(2)
  }
  // Without warnings, because npm would warn of an old version of Node, which only runs this script.
  // The other options overrule settings of the user, with which something would be missing afterwards.
  const options = ['--package-lock', '--include=dev', '--include=optional', '--loglevel=error']
  const code = await run(process.execPath, [npm, 'install', ...options])
  if (code !== 0) process.exit(code)
  // With these files npm would run this script by the project's own version of Node, and on Windows it would
  // fail in a folder whose name contains "&".
  for (const name of ['node', 'node.cmd', 'node.ps1'])
    rmSync(join(root, 'node_modules', '.bin', name), { force: true })
  // npm reports no error if it cannot download an optional package, such as the project's own version of Node.
  if (!isComplete()) {
    console.error('Some packages are missing. Check the internet connection and the disk, then start again.')
    process.exit(1)
  }
}

/** Files that the running program keeps open on Windows, but npm does not. */
function databaseEngines() {
  const folder = join(root, 'node_modules', 'better-sqlite3', 'prebuilds')
  const names = existsSync(folder) ? readdirSync(folder) : []
  return names.filter((name) => name.startsWith('win32-')).map((name) => join(folder, name))
}

/** Windows cannot replace files of a running program, so an update would stop half-way. */
function isInUse(file) {
  try {
    closeSync(openSync(file, 'r+'))
    return false
  } catch ({ code }) {
    return ['EBUSY', 'ETXTBSY'].includes(code)
  }
}

/** The version of Node that the project contains, if there is one for this platform. */
function ownRuntime() {
  const modules = join(root, 'node_modules')
  const packages = existsSync(modules) ? readdirSync(modules) : []
  return packages
    .filter((name) => /^node-(bin-)?(linux|win|darwin)-/.test(name))
    .map((name) => join(modules, name, 'bin', isWindows ? 'node.exe' : 'node'))
    .find(existsSync)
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
await install()
const node = ownRuntime() ?? process.execPath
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
