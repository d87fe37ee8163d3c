/**
 * Installs the packages of the project. Like `run.js`, this has to work with every version of Node, so it is plain
 * JavaScript without dependencies.
 */
import { spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { closeSync, existsSync, openSync, readdirSync, readFileSync, realpathSync } from 'node:fs'
// On Windows, some versions of the functions that end with "Sync" fail in folders with Arabic names.
import { cp, rename, rm } from 'node:fs/promises'
import { connect, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { setTimeout } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'

const root = join(dirname(fileURLToPath(import.meta.url)), '..')
const isWindows = process.platform === 'win32'

const installed = join(root, 'node_modules')
/** npm installs in this folder. `replaced` in it holds the previous packages until the new ones are in their place. */
const staging = join(root, '.update')
const staged = join(staging, 'node_modules')
const replaced = join(staging, 'replaced')

const readJson = (file) => JSON.parse(readFileSync(file, 'utf8'))
const majorOf = (version) => Number(/\d+/.exec(version)?.[0])

/** These overrule settings of the user with which npm would install too little or nothing. */
const NPM_OPTIONS = [
  '--package-lock',
  '--include=dev',
  '--include=optional',
  '--install-strategy=hoisted',
  '--engine-strict=false',
  // Also overrules `min-release-age`. The locked versions may be newer than the user allows.
  '--before=null',
  // npm would warn of an old version of Node, which only runs this script.
  '--loglevel=error',
]

/** Installs from what npm has downloaded before. That is enough to go back to a previous version without internet. */
const FROM_CACHE = ['--offline', '--loglevel=silent']

/** Without internet, npm would try for minutes before the program starts with the previous packages. */
const GIVE_UP_SOON = ['--fetch-retries=1', '--fetch-retry-mintimeout=1000', '--fetch-timeout=20000']

/** The exit codes of a program that Ctrl+C or the end of npm has ended; the last one is that of Windows. */
const STOPPED_BY_USER = [130, 143, 0xc000013a]

/**
 * Installs the packages that a task needs, and returns the version of Node that runs it. If that fails, for example without
 * internet, the program runs with the previous packages, unless it cannot.
 */
export async function preparePackages(task, run) {
  const findReady = () => findMissing(installed, task).length === 0 && findNode(installed)
  // Another start may be installing packages at the moment, for example if the user has double-clicked twice.
  const ready = !existsSync(staging) && findReady()
  if (ready) return ready
  const turn = await takeTurn()
  try {
    // An update can have been ended between its last two steps.
    if (!existsSync(installed) && existsSync(replaced)) await move(replaced, installed)
    const node = findReady()
    if (!node) return await updatePackages(task, run)
    await removeStaging()
    return node
  } finally {
    turn?.close()
  }
}

async function updatePackages(task, run) {
  try {
    await install(task, run)
  } catch ({ message, code }) {
    if (STOPPED_BY_USER.includes(code)) process.exit(code)
    console.error(`The packages of this version could not be installed: ${message}`)
    if (!canRun(installed)) {
      console.error(RETRY)
      process.exit(1)
    }
    console.error('The program uses the previous ones, and tries again at the next start.')
  }
  const node = findNode(installed)
  if (node) return node
  console.error(`Install Node.js ${neededNode()} or later: the project's own does not run on this computer.`)
  process.exit(1)
}

/**
 * Waits while another start installs packages here. Later ones wait until the returned server is closed. The system closes
 * it at the latest when this process ends, so a killed start never blocks another.
 */
async function takeTurn() {
  const name = `qorvelium-${createHash('sha256').update(root).digest('hex').slice(0, 16)}`
  const address = isWindows ? `\\\\.\\pipe\\${name}` : join(tmpdir(), name)
  const succeeds = (socket, event) =>
    new Promise((resolve) => {
      socket.once(event, () => resolve(true)).on('error', () => resolve(false))
    })
  for (let isAnnounced = false, failures = 0; ; ) {
    const other = connect(address)
    if (await succeeds(other, 'connect')) {
      other.destroy()
      if (!isAnnounced)
        console.log('Another window is installing the program. This one waits until that is done ...')
      isAnnounced = true
      await setTimeout(500)
      continue
    }
    const server = createServer((socket) => socket.destroy())
    if (await succeeds(server.listen(address), 'listening')) return server
    failures++
    // Without a place for the socket, the program is installed all the same.
    if (failures === 3) return undefined
    // Another start may have opened the socket just now. The wait is random, so that two starts do not collide again.
    if (failures === 1) await setTimeout(1000 * Math.random())
    // Except on Windows, the socket of a killed process leaves a file.
    else await rm(address, { force: true }).catch(() => {})
  }
}

const RETRY = `Check the internet connection, the free space on the disk, and whether you may write in the program's folder. Then start again.
To work in the meantime, unpack the version that ran last over this one.`

/** The packages that a task needs on this platform and that do not have the version that `package-lock.json` names. */
function findMissing(folder, task) {
  const { packages } = readJson(join(root, 'package-lock.json'))
  const isFor = (names, own) => !names || [names].flat().includes(own)
  return Object.entries(packages)
    .filter(
      ([place, { version, os, cpu, libc, dev }]) =>
        place &&
        !libc &&
        (!dev || task === 'test') &&
        isFor(os, process.platform) &&
        isFor(cpu, process.arch) &&
        versionIn(join(folder, '..', place)) !== version,
    )
    .map(([place, { version }]) => `${place.split('node_modules/').pop()}@${version}`)
}

function versionIn(folder) {
  try {
    return readJson(join(folder, 'package.json')).version
  } catch {
    // It is missing, or npm was ended while it wrote the package.
  }
}

/** Whether the program runs with these packages, which may be those of another version of the program. */
function canRun(folder) {
  const node = findNode(folder)
  const { dependencies } = readJson(join(root, 'package.json'))
  const load = "require('esbuild').transformSync(''); new (require('better-sqlite3'))(':memory:')"
  return (
    node !== undefined &&
    Object.entries(dependencies).every(
      ([name, range]) => majorOf(versionIn(join(folder, name))) === majorOf(range),
    ) &&
    spawnSync(node, ['-e', load], { cwd: dirname(folder) }).status === 0
  )
}

const neededNode = () => majorOf(Object.values(readJson(join(root, 'package.json')).optionalDependencies)[0])

/** The project's own version of Node or, if that is missing or does not run here, the current one if it is new enough. */
function findNode(folder) {
  const names = existsSync(folder) ? readdirSync(folder) : []
  return [
    ...names
      .filter((name) => /^node-(bin-)?(linux|win|darwin)-/.test(name))
      .map((name) => join(folder, name, 'bin', isWindows ? 'node.exe' : 'node')),
    process.execPath,
  ].find((file) => majorOf(spawnSync(file, ['--version'], { encoding: 'utf8' }).stdout) >= neededNode())
}

/**
 * Lets npm install in a folder of its own, and replaces the installed packages when that has succeeded. In place, npm
 * removes optional packages that it cannot download, such as the project's own version of Node, and reports success.
 */
async function install(task, run) {
  const npm = process.env.npm_execpath
  if (!npm) throw new Error('call this through npm, for example by npm start.')
  if (isWindows && databaseEngines().some(isInUse)) {
    console.error(
      'There is an update, but the program is running. End the program in the tray first, then start again.',
    )
    process.exit(2)
  }
  console.log('Installing what the project needs (a minute at the first start) ...')
  const isUpdate = canRun(installed)
  let isStopped = false
  const noteStop = () => {
    isStopped = true
  }
  const callNpm = async (command, folder, isComplete = () => true) => {
    let code
    for (const source of [FROM_CACHE, isUpdate ? GIVE_UP_SOON : []]) {
      code = await run(process.execPath, [npm, ...command, ...NPM_OPTIONS, ...source], {}, folder)
      // npm ends with 1 if Ctrl+C stops it while it installs.
      if (isStopped) code = STOPPED_BY_USER[0]
      if (STOPPED_BY_USER.includes(code)) break
      if (code === 0 && isComplete()) return
    }
    if (code !== 0) throw Object.assign(new Error(`npm ended with ${code}.`), { code })
  }
  process.on('SIGINT', noteStop)
  try {
    await removeStaging()
    if (isUpdate) {
      // Without internet this fails at once, before the packages are copied. npm then downloads only what has changed.
      await callNpm(['cache', 'add', ...findMissing(installed, task)], root)
      await cp(realpathSync(installed), staged, { recursive: true, verbatimSymlinks: true })
    }
    for (const name of ['package.json', 'package-lock.json', '.npmrc'])
      if (existsSync(join(root, name))) await cp(join(root, name), join(staging, name))
    // npm reports success without optional packages that it cannot find.
    await callNpm(['install'], staging, () => findMissing(staged, task).length === 0)
    const missing = findMissing(staged, task)
    if (missing.length > 0 && (isUpdate || !canRun(staged)))
      throw new Error(`${missing.join(', ')} could not be downloaded.`)
    // With these files npm would run this script by the project's own version of Node, and on Windows it would
    // fail in a folder whose name contains "&".
    for (const folder of [installed, staged])
      for (const name of ['node', 'node.cmd', 'node.ps1'])
        await rm(join(folder, '.bin', name), { force: true })
    if (existsSync(installed)) await move(installed, replaced)
    await move(staged, installed)
  } finally {
    process.off('SIGINT', noteStop)
    if (!existsSync(installed) && existsSync(replaced)) await move(replaced, installed)
    await removeStaging()
  }
}

const removeStaging = () => rm(staging, { recursive: true, force: true, maxRetries: 5 }).catch(() => {})

/** Virus scanners keep new files open for a moment, and Windows does not move a folder with open files. */
async function move(from, to, attempts = 50) {
  try {
    await rename(from, to)
  } catch (error) {
    if (!isWindows || attempts === 0) throw error
    await setTimeout(200)
    await move(from, to, attempts - 1)
  }
}

/** Files that the running program keeps open on Windows, but npm does not. */
function databaseEngines() {
  const folder = join(installed, 'better-sqlite3', 'prebuilds')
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
