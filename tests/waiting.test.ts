import assert from 'node:assert/strict'
import { globSync, readFileSync } from 'node:fs'
import { it } from 'node:test'

/** Matches an assertion, including the indented lines that belong to it. */
const ASSERTION = /^( *)assert\.\w+\(.*(?:\n\1[ )\]}].*)*/gm

/** Matches calls that read what a page shows at this moment. */
const READING =
  /\.(?:innerText|allInnerTexts|textContent|allTextContents|inputValue|count|getAttribute|is(?:Visible|Hidden|Checked|Disabled|Enabled))\(/

it('tests compare what pages show by `waitForValue`, because pages are redrawn some time after an action', () => {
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
