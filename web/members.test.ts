import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { it } from 'node:test'
import { build } from 'esbuild'
import { bundles } from '../scripts/build.ts'

it('the pages load every file whose functions can be called by name', async () => {
  const built = await Promise.all(bundles().map((options) => build({ ...options, write: false })))
  const loaded = built.flatMap(({ metafile }) => Object.keys(metafile?.inputs ?? {}))
  const files = [...readFileSync('web/members.ts', 'utf8').matchAll(/import\('\.\/(.+?)'\)/g)]
  const missing = files.filter(([, file]) => !loaded.includes(`web/${file}`))
  assert.deepEqual([files.length > 100, missing], [true, []])
})
