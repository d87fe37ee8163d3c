import assert from 'node:assert/strict'
import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process'
import { once } from 'node:events'
import { copyFileSync, existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { it } from 'node:test'
import { notOnWindows, WINDOWS_NODE_ARGS } from '../tests/platform.ts'

/** A project whose packages are all installed. The tests replace one of its scripts. */
const project = join(process.env.QORVELIUM_HOME as string, 'project')
const write = (file: string, content: unknown) => {
  mkdirSync(dirname(join(project, file)), { recursive: true })
  writeFileSync(join(project, file), typeof content === 'string' ? content : JSON.stringify(content))
}
/** Makes the project need a version of one package, and another package that is for another platform. */
const need = (version: string) => {
  const packages = { 'node_modules/a': { version }, 'node_modules/b': { version, os: 'aix' } }
  write('package-lock.json', { packages })
  write('package.json', {
    type: 'module',
    dependencies: { a: `^${version}` },
    optionalDependencies: { node: '^20.0.0' },
  })
}
need('1.0.0')
write('node_modules/a/package.json', { version: '1.0.0' })
write('node_modules/esbuild/index.js', 'exports.transformSync = () => {}')
write('node_modules/better-sqlite3/index.js', 'module.exports = class {}')
for (const name of ['run.js', 'packages.js'])
  write(`scripts/${name}`, readFileSync(join(import.meta.dirname, name), 'utf8'))

const start = (system: readonly string[], env = {}): ChildProcessWithoutNullStreams =>
  spawn(process.execPath, [...system, join(project, 'scripts/run.js'), 'permissions'], {
    env: { ...process.env, ...env },
  })

it(
  'passes signals on to the program, except on Windows, where the console has already notified it',
  notOnWindows,
  async () => {
    writeFileSync(
      join(project, 'scripts/permissions.ts'),
      `process.on('SIGINT', () => process.exit(3))
     process.stdin.on('data', () => process.exit(4))
     console.log('ready')`,
    )
    for (const [system, signal, code] of [
      [[], 'SIGINT', 3],
      [WINDOWS_NODE_ARGS, 'SIGINT', 4],
      [WINDOWS_NODE_ARGS, 'SIGHUP', 4],
    ] as const) {
      const run = start(system)
      await once(run.stdout, 'data')
      run.kill(signal)
      if (code === 4) run.stdin.write('end by itself')
      assert.deepEqual(await once(run, 'exit'), [code, null], `${signal} ${system}`)
    }
  },
)

/** An npm that leaves this version of the package, or none, and ends with `code`. It may have no internet. */
const npmWith = (version: string | undefined, code = 0, isOnline = true) => {
  const change = version
    ? `require('node:fs').mkdirSync('node_modules/a', { recursive: true })
       require('node:fs').writeFileSync('node_modules/a/package.json', '{"version":"${version}"}')`
    : "require('node:fs').rmSync('node_modules/a', { recursive: true })"
  write(
    'npm.cjs',
    `// It reports success without optional packages that it has not downloaded before.
     if (process.argv.includes('--offline') === ${isOnline}) process.exit(${isOnline ? 0 : 1})
     if (process.argv[2] === 'install') { ${change} }
     process.exit(${code})`,
  )
  return join(project, 'npm.cjs')
}

/** Starts a program that ends with 5. Returns the exit code, the installed version, and what was reported. */
async function update(npm_execpath: string, system: readonly string[] = []) {
  write('scripts/permissions.ts', 'process.exit(5)')
  const run = start(system, { npm_execpath })
  let output = ''
  run.stderr.on('data', (text) => {
    output += text
  })
  const [code] = await once(run, 'close')
  const { version } = JSON.parse(readFileSync(join(project, 'node_modules/a/package.json'), 'utf8'))
  return { code, version, output }
}

it('an update on Windows waits until the program has been closed', notOnWindows, async () => {
  const [starter, engine] = ['.bin/node.cmd', 'better-sqlite3/prebuilds/win32-x64.node'].map((file) =>
    join(project, 'node_modules', file),
  ) as [string, string]
  for (const file of [starter, engine]) mkdirSync(dirname(file), { recursive: true })
  writeFileSync(starter, '')
  copyFileSync('/bin/sleep', engine)
  need('1.1.0')
  const running = spawn(engine, ['60'])
  await once(running, 'spawn')
  const refused = await update(npmWith('1.1.0'), WINDOWS_NODE_ARGS)
  assert.deepEqual([refused.code, refused.version], [2, '1.0.0'])
  assert.match(refused.output, /End the program in the tray first/)
  running.kill()
  await once(running, 'exit')
  const { code, version } = await update(npmWith('1.1.0'), WINDOWS_NODE_ARGS)
  assert.deepEqual([code, version, existsSync(starter)], [5, '1.1.0', false])
})

it('a second start waits for the packages that the first one installs, and a killed start blocks none', async () => {
  need('1.2.0')
  write('scripts/permissions.ts', 'process.exit(5)')
  const go = join(project, 'go')
  const npm_execpath = npmWith('1.2.0')
  const install = readFileSync(npm_execpath, 'utf8')
  write(
    'npm.cjs',
    `while (process.argv[2] === 'install' && !require('node:fs').existsSync(${JSON.stringify(go)}))
       Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 20)
     ${install}`,
  )
  const begin = async () => {
    const run = start([], { npm_execpath })
    const [said] = await once(run.stdout, 'data')
    return { run, said: String(said) }
  }
  const killed = await begin()
  killed.run.kill('SIGKILL')
  await once(killed.run, 'exit')
  const starts = [await begin(), await begin()]
  write('go', '')
  const codes = await Promise.all(starts.map(async ({ run }) => (await once(run, 'exit'))[0]))
  assert.deepEqual(codes, [5, 5])
  assert.match(starts.map(({ said }) => said).join(''), /^Installing .+\nAnother window is installing .+\n$/)
})

it('keeps the previous packages if an update fails, and starts unless they are too old', async () => {
  write('node_modules/a/package.json', { version: '1.1.0' })
  for (const [needed, npm, code, version, reported] of [
    ['1.2.0', npmWith.bind(null, '1.2.0', 1), 5, '1.1.0', /The program uses the previous ones/],
    // npm reports success without an optional package that it cannot download.
    ['1.2.0', npmWith.bind(null, undefined), 5, '1.1.0', /The program uses the previous ones/],
    ['2.0.0', npmWith.bind(null, '2.0.0', 1), 1, '1.1.0', /Check the internet connection/],
    ['2.0.0', npmWith.bind(null, '2.0.0'), 5, '2.0.0', /^$/],
    // Going back to a version whose packages npm still has needs no internet.
    ['1.2.0', npmWith.bind(null, '1.2.0', 0, false), 5, '1.2.0', /^$/],
  ] as const) {
    need(needed)
    const result = await update(npm())
    assert.deepEqual([result.code, result.version], [code, version])
    assert.match(result.output, reported)
  }
  // The computer was switched off before the new packages were in their place.
  mkdirSync(join(project, '.update'))
  renameSync(join(project, 'node_modules'), join(project, '.update/replaced'))
  assert.equal((await update('')).code, 5)
  assert.ok(!existsSync(join(project, '.update')))
})
