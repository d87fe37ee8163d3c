import assert from 'node:assert/strict'
import { globSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path/posix'
import { it } from 'node:test'

/**
 * Folders from the lowest layer up. Those in one layer may import each other. All unlisted folders form the
 * top layer.
 */
const FLOORS = [
  ['db', 'http', 'access', 'audit', 'company', 'startup.ts'],
  ['ledger'],
  ['parties', 'stock'],
  ['trading'],
]

function floorOf(file: string): number {
  const [top = '', room = ''] = file.split('/')
  if (top === 'core') return -1
  const floor = FLOORS.findIndex((rooms) => rooms.includes(room))
  return top === 'src' && floor >= 0 ? floor : FLOORS.length
}

it('lower layers import nothing from higher ones', () => {
  const files = globSync('{core,src}/**/*.ts').map((file) => file.replaceAll('\\', '/'))
  const climbing = files
    .filter((file) => !/\.(test|bench|fixture)\.ts$/.test(file))
    .flatMap((file) => {
      const imports = readFileSync(file, 'utf8').matchAll(
        /^(?:import|export) (?:[^;']*? from )?'(\.[^']+)'/gm,
      )
      return [...imports].map(([, path = '']) => [file, join(dirname(file), path)] as const)
    })
    .filter(([file, imported]) => floorOf(imported) > floorOf(file))
  assert.deepEqual(climbing, [])
})
