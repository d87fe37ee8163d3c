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

it('has an isolated text read from the right as soon as it has an Arabic letter, unless its tag says otherwise', () => {
  const brand = 'LG مصر'
  const cases = [
    [html`<bdi>${brand}</bdi>`, `<bdi dir="rtl">${brand}</bdi>`],
    [
      html`<bdi class="whole">${html`<b>${brand}</b>`}</bdi>`,
      `<bdi class="whole" dir="rtl"><b>${brand}</b></bdi>`,
    ],
    [html`<bdi dir="ltr">${'/مصر'}</bdi><b>${brand}</b>`, `<bdi dir="ltr">/مصر</bdi><b>${brand}</b>`],
    [html`<bdi>${'LG'}</bdi>`, '<bdi>LG</bdi>'],
  ] as const
  for (const [markup, expected] of cases) assert.equal(`${markup}`, expected)
})
