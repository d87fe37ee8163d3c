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

it('lower layers import nothing from higher ones', () => {
  const files = globSync('{core,src}/**/*.ts').map((file) => file.replaceAll('\\', '/'))
  const violations = files
    .filter((file) => !/\.(test|bench|fixture)\.ts$/.test(file))
    .flatMap((file) => {
      const imports = readFileSync(file, 'utf8').matchAll(
        /^(?:import|export) (?:[^;']*? from )?'(\.[^']+)'/gm,
      )
      return [...imports].map(([, path = '']) => [file, join(dirname(file), path)] as const)
    })
    .filter(([file, imported]) => layerOf(imported) > layerOf(file))
  assert.deepEqual(violations, [])
})
