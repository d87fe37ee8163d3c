/**
 * Searches on the server ignore variants of Arabic spelling. All lists are tried, so new ones are covered
 * too.
 */
import assert from 'node:assert/strict'
import { before, it } from 'node:test'
import { normalizeArabic } from '../core/text.ts'
import { api as sections } from '../src/api.ts'
import { fillCompanyWithLongTexts } from './companyWithLongTexts.ts'
import { ADMIN, PLATFORM_ADMIN, signIn, startServer } from './harness.ts'

const server = await startServer()
before(fillCompanyWithLongTexts)

const lists = sections.flatMap(({ prefix, routes }) =>
  routes
    .filter(({ methods }) => methods.includes('GET'))
    .flatMap(({ paths }) =>
      paths.filter((path) => !path.includes(':')).map((path) => prefix + path.replace('/?', '')),
    ),
)

const TIMES = /\d{4}-\d\d-\d\d[T ]\d\d:\d\d:\d\d[\d.Z]*/g

/** Some words of a response that have several spellings. */
const wordsIn = (answer: string): string[] =>
  [...new Set(answer.match(/[ء-ي]{3,}/g))].filter((word) => normalizeArabic(word) !== word).slice(0, 12)

/** A text that no record contains. */
const UNKNOWN = 'ضظغضظغ'

it('a search finds the same rows for every spelling of a word', async () => {
  const tokens = { '/api/superadmin/': signIn(PLATFORM_ADMIN) }
  const own = signIn(ADMIN)
  const searching = new Set<string>()
  /** Lists that a search shortens, but that find none of their own Arabic words. */
  const blind = new Set<string>()
  for (const path of lists) {
    const token = Object.entries(tokens).find(([prefix]) => path.startsWith(prefix))?.[1] ?? own
    const ask = async (text = '') => {
      const query = new URLSearchParams(text && { search: text, q: text })
      const response = await fetch(`${server.url}${path}?${query}`, {
        headers: { Authorization: `Bearer ${token}` },
      })
      const answer = response.headers.get('content-type')?.startsWith('application/json')
      return answer && response.ok ? await response.text() : ''
    }
    // Responses may repeat the searched text, so compare them in one spelling.
    const compared = (answer: string) => normalizeArabic(answer.replace(TIMES, ''))
    const all = await ask()
    const empty = compared(await ask(UNKNOWN)).length
    if (empty >= compared(all).length) continue
    blind.add(path)
    for (const word of wordsIn(all)) {
      const found = compared(await ask(word))
      if (found.length > empty) blind.delete(path)
      if (found.length >= compared(all).length) continue
      searching.add(path)
      const typed = normalizeArabic(word).split('').join('ـ')
      assert.equal(
        compared(await ask(typed)).length,
        found.length,
        `${path} finds ${word}, but not ${typed}.`,
      )
    }
  }
  // These two search only columns without Arabic texts.
  assert.deepEqual([...blind], ['/api/tenant/serials', '/api/superadmin/admins'])
  assert.ok(searching.size > 20, [...searching].join(' '))
})
