import assert from 'node:assert/strict'
import { globSync, readFileSync } from 'node:fs'
import { it } from 'node:test'

/** All that a statement asserts, which goes on for as long as its lines are indented further. */
const ASSERTION = /^( *)assert\.\w+\(.*(?:\n\1[ )\]}].*)*/gm

/** What tells what a page shows at this moment. */
const READING =
  /\.(?:innerText|allInnerTexts|textContent|allTextContents|inputValue|count|getAttribute|is(?:Visible|Hidden|Checked|Disabled|Enabled))\(/

it('what pages show is compared by "becomes", since it is drawn later than the act that brings it', () => {
  const early = globSync('{app,tests,web}/**/*.browser.test.ts').flatMap((file) => {
    const code = readFileSync(file, 'utf8')
    return [...code.matchAll(ASSERTION)]
      .filter(([assertion]) => READING.test(assertion))
      .map(
        ({ 0: assertion, index }) => `${file}:${code.slice(0, index).split('\n').length} ${assertion.trim()}`,
      )
  })
  assert.deepEqual(early, [])
})
