import assert from 'node:assert/strict'
import fs from 'node:fs'
import { it } from 'node:test'
import { replaceFs } from '../../tests/files.ts'
import { installationKey } from './keys.ts'

it('does not take the empty file that a full disk has left for a key', (test) => {
  const { writeFileSync } = fs
  replaceFs(test, {
    writeFileSync: (file: string) => {
      writeFileSync(file, '')
      throw Object.assign(new Error('no space left on device'), { code: 'ENOSPC' })
    },
  })
  assert.throws(() => installationKey('approval'), /no space left/)
  replaceFs(test, { writeFileSync })
  assert.match(installationKey('approval'), /^[\da-f]{64}$/)
})
