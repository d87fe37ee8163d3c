import assert from 'node:assert/strict'
import { globSync, readFileSync } from 'node:fs'
import { it } from 'node:test'
import { ADMIN, openPage, startServer } from './harness.ts'

declare const erpModules: Record<string, unknown>

/** The ways in which source files name members of `erpModules`. */
const MEMBER_PATTERNS = [
  /\b(?:call|renderer|switchTab|action): '([a-z]\w+)'/g,
  /\bcall(?:OnClick|Member)\(\s*'(\w+)'/g,
  /\bheaderButton\([^,]+,\s*'(\w+)'/g,
  // Actions on records, such as `calls.edit`.
  /\b(?:add|edit|toggle|remove|view|print|post|cancel): '([a-z]+[A-Z]\w*)'/g,
]

it('every member of erpModules that a screen calls by name exists', async () => {
  const files = globSync([
    'web/{frame,screens,shell}/**/*.ts',
    'src/**/documentKinds.ts',
    'src/dashboard/*.ts',
  ])
  const texts = files.filter((file) => !file.includes('.test.')).map((file) => readFileSync(file, 'utf8'))
  const called = new Set(
    texts.flatMap((text) =>
      MEMBER_PATTERNS.flatMap((call) => [...text.matchAll(call)].map(([, name = '']) => name)),
    ),
  )
  assert.ok(called.size > 100, `Only ${called.size} names found.`)

  const page = await openPage(`${(await startServer()).url}/app`, ADMIN)
  await page.waitForFunction(() => typeof erpModules.renderDashboard === 'function')
  const missing = await page.evaluate(
    (names) => names.filter((name) => typeof erpModules[name] !== 'function'),
    [...called],
  )
  assert.deepEqual(missing, [])
})
