/** Searching and sorting in the list on screen. */
import type { Walker } from './walk.ts'

declare const erpSearchEngine: Record<'handleInput' | 'clearSearch', (list: string, text?: string) => void>
declare const erpSortEngine: { handleSortChange(list: string, field: string): void }
declare function settled(): Promise<void>

interface CheckedList {
  searched: string[]
  sorted: string[]
  faults: string[]
}

/**
 * Searches for a word of each kind of text in the list, and sorts by each column that has texts. Returns nothing if
 * the tab has no list.
 */
export const searchAndSort = ({ page }: Walker): Promise<CheckedList | undefined> =>
  page.evaluate(async () => {
    const list = document.querySelector('[id^=table-container-]')?.id.replace('table-container-', '')
    if (!list) return undefined
    const table = () => document.querySelector(`#table-container-${list} table`) as HTMLTableElement
    const rows = () => [...table().querySelectorAll('tbody tr')] as HTMLTableRowElement[]
    const numberOf = (row: HTMLTableRowElement) => row.cells[0]?.textContent.trim()
    const faults: string[] = []

    /** The numbers of the rows that contain a word, once for each cell. */
    const holders = new Map<string, (string | undefined)[]>()
    /** The words by kind of text, which is its column and the element around it, such as a badge. */
    const words = new Map<string, Set<string>>()
    for (const row of rows().slice(0, 40))
      for (const cell of row.querySelectorAll('td:not(.num, .table-actions)')) {
        const texts = document.createTreeWalker(cell, NodeFilter.SHOW_TEXT)
        while (texts.nextNode()) {
          const { data, parentElement } = texts.currentNode as Text
          const kind = `${(cell as HTMLTableCellElement).cellIndex} ${parentElement?.tagName} ${parentElement?.className}`
          for (const word of data.match(/[\p{L}\p{M}]{2,}/gu) ?? []) {
            holders.set(word, [...(holders.get(word) ?? []), numberOf(row)])
            words.set(kind, (words.get(kind) ?? new Set()).add(word))
          }
        }
      }
    // A rare word is hardly found by another column of the same row.
    const rarest = [...words.values()].map((all) =>
      [...all].reduce((rare, word) =>
        (holders.get(word)?.length ?? 0) < (holders.get(rare)?.length ?? 0) ? word : rare,
      ),
    )
    const searched = [...new Set(rarest)]
    for (const word of searched) {
      erpSearchEngine.handleInput(list, word)
      const missing = new Set(holders.get(word)).difference(new Set(rows().map(numberOf)))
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
      const texts = rows().map((row) => row.cells[column]?.textContent.trim())
      const runs = texts.filter((text, i) => text !== texts[i - 1]).length
      if (runs > new Set(texts).size)
        faults.push(`sorted by ${label}, equal values are in ${runs} groups: ${texts}`)
    }
    await settled()
    return { searched, sorted, faults }
  })
