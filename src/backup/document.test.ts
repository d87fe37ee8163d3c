import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { it } from 'node:test'
import { appPaths } from '../db/paths.ts'
import { decoded, encodedText, readDocument } from './document.ts'

const file = join(appPaths().home, 'document.json')
const PART_BYTES = 192 * 1024

it('parses a document correctly wherever its file is split into parts', () => {
  const short = { 'a "name"\\': 'ends in \\', list: ['\\"', '', 'ي"'], none: null }
  for (let shift = 0; shift < 100; shift++) {
    const long = Buffer.alloc(PART_BYTES * 1.5, 'content').toString('base64')
    const text = JSON.stringify({ long, ...short })
    // The padding moves the end of the long string and all short strings across the border between two parts.
    const padding = ' '.repeat(PART_BYTES - ((text.length + shift - 80) % PART_BYTES))
    writeFileSync(file, padding + text)
    const { long: found, ...rest } = readDocument(file) as Record<string, unknown>
    assert.deepEqual(rest, short)
    const place = encodedText(found)
    assert.ok(place && typeof place !== 'string')
    assert.equal(
      Buffer.concat([...decoded(file, place)].map((part) => Buffer.from(part))).toString('base64'),
      long,
    )
  }
})

it('refuses endless lists, which take a hundred times their size in memory', () => {
  writeFileSync(file, `[${'[],'.repeat(400_000)}1]`)
  assert.throws(() => readDocument(file), SyntaxError)
})
