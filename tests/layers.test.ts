import assert from 'node:assert/strict'
import { globSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path/posix'
import { it } from 'node:test'

/**
 * Folders from the lowest layer up. Those in one layer may import each other. All unlisted folders form the
 * top layer.
 */
const LAYERS = [
  ['db', 'http', 'access', 'audit', 'company', 'startup.ts'],
  ['ledger'],
  ['parties', 'stock'],
  ['trading'],
]

function layerOf(file: string): number {
  const [top = '', folder = ''] = file.split('/')
  if (top === 'core') return -1
  const layer = LAYERS.findIndex((folders) => folders.includes(folder))
  return top === 'src' && layer >= 0 ? layer : LAYERS.length
}

const files = globSync('{app,core,src,web}/**/*.ts')
  .map((file) => file.replaceAll('\\', '/'))
  .filter((file) => !/\.(test|bench|fixture)\.ts$/.test(file))

const imports = files.flatMap((file) => {
  const found = readFileSync(file, 'utf8').matchAll(
    /^(?:import|export) (type )?(?:[^;']*? from )?'(\.[^']+)'/gm,
  )
  return [...found].map(([, type, path = '']) => ({
    file,
    imported: join(dirname(file), path),
    isType: !!type,
  }))
})

it('lower layers import nothing from higher ones', () => {
  const violations = imports.filter(({ file, imported }) => layerOf(imported) > layerOf(file))
  assert.deepEqual(violations, [])
})

it('files do not import each other in circles', () => {
  let left = imports.filter(({ isType }) => !isType)
  let before: number
  do {
    before = left.length
    // In a circle, each file imports another one and is imported itself.
    const importing = new Set(left.map(({ file }) => file))
    const imported = new Set(left.map((one) => one.imported))
    left = left.filter((one) => importing.has(one.imported) && imported.has(one.file))
  } while (left.length < before)
  const circles = left.map(({ file, imported }) => `${file} imports ${imported}`)
  assert.deepEqual(circles, [])
})
