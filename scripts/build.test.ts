import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import {
  cpSync,
  globSync,
  mkdtempSync,
  readFileSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { it } from 'node:test'

it('ignores removed pages, and writes only files whose content differs, so that open windows keep their forms', () => {
  const root = join(import.meta.dirname, '..')
  const project = mkdtempSync(join(process.env.QORVELIUM_HOME as string, 'project-'))
  for (const folder of ['core', 'public', 'scripts', 'src', 'web'])
    cpSync(join(root, folder), join(project, folder), { recursive: true })
  symlinkSync(join(root, 'node_modules'), join(project, 'node_modules'), 'junction')
  const build = () => {
    const { status, stderr } = spawnSync(process.execPath, ['scripts/build.ts'], { cwd: project })
    assert.equal(status, 0, String(stderr))
  }
  // An update that was unpacked over the previous version leaves removed pages in place.
  for (const page of ['removed.ts', 'disk/removed.html'])
    writeFileSync(join(project, 'web/pages', page), '<script type="module" src="missing.ts"></script>')
  build()
  const files = globSync('public/**/*.*', { cwd: project }).map((name) => join(project, name))
  const script = join(project, 'public/js/app.js')
  const content = readFileSync(script)
  writeFileSync(script, 'of an earlier version')
  for (const file of files) utimesSync(file, 1, 1)

  build()
  assert.deepEqual(
    files.filter((file) => statSync(file).mtimeMs !== 1000),
    [script],
  )
  assert.deepEqual(readFileSync(script), content)
})
