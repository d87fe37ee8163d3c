import assert from 'node:assert/strict'
import { it } from 'node:test'
import { html, raw } from './html.ts'

it('escapes inserted values and keeps markup', () => {
  const name = `<img onerror="x"> & 'ali'`
  const escaped = '&lt;img onerror=&quot;x&quot;&gt; &amp; &#39;ali&#39;'
  const cases: [string, unknown][] = [
    [`${html`<b title="${name}">${name}</b>`}`, `<b title="${escaped}">${escaped}</b>`],
    [`${html`${html`<i>${name}</i>`}${raw('<hr>')}`}`, `<i>${escaped}</i><hr>`],
    [`${html`${['<', 0, html`<br>`, [1.5, null]]}`}`, '&lt;0<br>1.5'],
    [`${html`${null}${undefined}${true}${false}${''}`}`, ''],
    // An object that only looks like markup is escaped.
    [`${html`${{ toString: () => '<script>' } as never}`}`, '&lt;script&gt;'],
  ]
  for (const [markup, expected] of cases) assert.equal(markup, expected)
})

it('keeps the order of Latin names in texts, but changes no attribute and no text field', () => {
  const name = 'Nile Co.'
  const shown = `\u200E${name}\u200E`
  const attribute = html`data-name="${name} - ${name}"`
  assert.equal(
    `${html`<b title="${name}" ${attribute}>${name} = "${[name]}"</b><textarea>${name}</textarea>`}`,
    `<b title="${name}" data-name="${name} - ${name}">${shown} = "${shown}"</b><textarea>${name}</textarea>`,
  )
})

it('gives a bdi element with Arabic letters the direction rtl, unless it has its own', () => {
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
