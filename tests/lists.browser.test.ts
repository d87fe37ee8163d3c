/** Searching and sorting in every list. */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { fillCompanyWithLongTexts } from './companyWithLongTexts.ts'
import { startServer } from './harness.ts'
import { walkTabs } from './walk.ts'

declare const erpSearchEngine: Record<'handleInput' | 'clearSearch', (list: string, text?: string) => void>
declare const erpSortEngine: { handleSortChange(list: string, field: string): void }
declare function settled(): Promise<void>

fillCompanyWithLongTexts()
const { url } = await startServer()

it('finds a row by each word that it shows, and groups equal values of a sorted column', async () => {
  const lists: string[] = []
  const sorted: string[] = []
  const faults: string[] = []
  await walkTabs(url, async ({ page }, tab) => {
    const seen = await page.evaluate(async () => {
      const list = document.querySelector('[id^=table-container-]')?.id.replace('table-container-', '')
      if (!list) return undefined
      const table = () => document.querySelector(`#table-container-${list} table`) as HTMLTableElement
      const rows = () => [...table().querySelectorAll('tbody tr')] as HTMLTableRowElement[]
      /** The texts of a row, except for amounts and buttons. */
      const textsOf = (row: HTMLTableRowElement) =>
        [...row.cells].map((cell) =>
          cell.matches('.num, .table-actions') ? '' : cell.innerHTML.replace(/<[^>]*>|&\w+;/g, ' ').trim(),
        )
      const faults: string[] = []

      const holders = new Map<string, Set<string | undefined>>()
      for (const row of rows().slice(0, 40)) {
        const texts = textsOf(row)
        for (const word of texts.join(' ').match(/[\p{L}\p{M}]{2,}/gu) ?? [])
          holders.set(word, (holders.get(word) ?? new Set()).add(texts[0]))
      }
      for (const [word, numbers] of holders) {
        erpSearchEngine.handleInput(list, word)
        await settled()
        const missing = new Set(numbers)
        const lookThrough = () => {
          for (const row of rows()) missing.delete(textsOf(row)[0])
        }
        lookThrough()
        // Long tables draw only the rows in view, so scroll through them.
        const place = document.getElementById(`table-container-${list}`) as HTMLElement
        for (let top = 0; missing.size > 0 && top < place.scrollHeight; top += place.clientHeight) {
          place.scrollTo(0, top)
          await new Promise((next) => requestAnimationFrame(() => requestAnimationFrame(next)))
          lookThrough()
        }
        if (missing.size > 0) faults.push(`${word} does not find ${[...missing]}`)
      }
      erpSearchEngine.clearSearch(list)

      const headings = [...(table().tHead?.rows[0]?.cells ?? [])]
      const options = [...document.querySelectorAll<HTMLOptionElement>(`#sort-select-${list} option`)]
      const sorted: string[] = []
      for (const { value, label } of options) {
        const column = headings.findIndex((heading) => heading.textContent.trim() === label)
        if (column < 0 || headings[column]?.matches('.num')) continue
        sorted.push(label)
        erpSortEngine.handleSortChange(list, value)
        await settled()
        const texts = rows().map((row) => textsOf(row)[column])
        const runs = texts.filter((text, i) => text !== texts[i - 1]).length
        if (runs > new Set(texts).size)
          faults.push(`sorted by ${label}, equal values are in ${runs} groups: ${texts}`)
      }
      return { list, words: holders.size, sorted, faults }
    })
    if (!seen) return
    assert.ok(seen.words > 0, `${tab} is empty.`)
    lists.push(seen.list)
    sorted.push(...seen.sorted)
    faults.push(...seen.faults.map((fault) => `${tab}: ${fault}`))
  })
  assert.ok(lists.length >= 18, `Too few lists found: ${lists}`)
  assert.ok(sorted.length >= 40, `Too few columns sorted: ${sorted}`)
  assert.deepEqual(faults, [])
})
