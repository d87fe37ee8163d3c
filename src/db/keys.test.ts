import assert from 'node:assert/strict'
import fs from 'node:fs'
import { join } from 'node:path'
import { it } from 'node:test'
import { replaceFs } from '../../tests/files.ts'
import { installationKey } from './keys.ts'
import { appPaths } from './paths.ts'

it('does not take the empty file that a full disk or a power cut has left for a key', (test) => {
  const { writeFileSync } = fs
  replaceFs(test, {
    writeFileSync: (file: string) => {
      writeFileSync(file, '')
      throw Object.assign(new Error('no space left on device'), { code: 'ENOSPC' })
    },
  })
  assert.throws(() => installationKey('approval'), /no space left/)
  replaceFs(test, { writeFileSync })
  const key = installationKey('approval')
  assert.match(key, /^[\da-f]{64}$/)
  writeFileSync(join(appPaths().dataDir, 'keys', 'approval.key'), '')
  const next = installationKey('approval')
  assert.match(next, /^[\da-f]{64}$/)
  assert.notEqual(next, key)
})
