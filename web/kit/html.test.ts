import assert from 'node:assert/strict'
import { it } from 'node:test'
import { html, raw } from './html.ts'

it('escapes what is inserted and keeps markup as it is', () => {
  const name = `<img onerror="x"> & 'ali'`
  const escaped = '&lt;img onerror=&quot;x&quot;&gt; &amp; &#39;ali&#39;'
  const cases: [string, unknown][] = [
    [`${html`<b title="${name}">${name}</b>`}`, `<b title="${escaped}">${escaped}</b>`],
    [`${html`${html`<i>${name}</i>`}${raw('<hr>')}`}`, `<i>${escaped}</i><hr>`],
    [`${html`${['<', 0, html`<br>`, [1.5, null]]}`}`, '&lt;0<br>1.5'],
    [`${html`${null}${undefined}${true}${false}${''}`}`, ''],
    // Data that only look like markup made here are data.
    [`${html`${{ toString: () => '<script>' } as never}`}`, '&lt;script&gt;'],
  ]
  for (const [markup, expected] of cases) assert.equal(markup, expected)
})
