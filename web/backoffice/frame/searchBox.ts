import { type ActEvent, act, type Html, html, icon } from '../../kit/index.ts'

const DEBOUNCE_MS = 350

interface SearchBox {
  id: string
  placeholder: string
  /** The current search text, for drawing the box again. */
  stored(): string
  search(text: string): unknown
}

/**
 * Creates the search box of a list that the server searches. `search` is called when the typing pauses,
 * unless the screen was left meanwhile. Call this once for the life of the page, and the returned function to
 * draw the box.
 */
export function searchBox({ id, placeholder, stored, search }: SearchBox): () => Html {
  let timer: ReturnType<typeof setTimeout> | undefined

  const searchLater = ({ currentTarget }: ActEvent<'input'>): void => {
    const box = currentTarget as HTMLInputElement
    clearTimeout(timer)
    timer = setTimeout(() => box.isConnected && search(box.value.trim()), DEBOUNCE_MS)
  }
  const clear = ({ currentTarget }: ActEvent<'click'>): unknown => {
    clearTimeout(timer)
    const box = currentTarget.previousElementSibling as HTMLInputElement
    box.value = ''
    box.focus()
    return search('')
  }
  return () => html`<span class="search-box">
    <input class="input" type="search" id="${id}" value="${stored()}" autocomplete="off" aria-label="بحث"
      placeholder="${placeholder}" ${act('input', searchLater)}>
    <button type="button" class="btn btn-sm btn-quiet" title="مسح نص البحث" aria-label="مسح نص البحث"
      ${act('click', clear)}>${icon('close')}</button>
  </span>`
}
