import { type ActEvent, act, type Html, html, icon } from '../../kit/index.ts'

const PAUSE_MS = 350

interface SearchBox {
  id: string
  placeholder: string
  /** What is being looked for when the box is drawn. */
  stored(): string
  search(text: string): unknown
}

/**
 * Gives what draws a box for lists that the server searches: it is asked as soon as the typing pauses. Whoever has left
 * the screen meanwhile is left alone. Each box is made once, for the life of the page.
 */
export function searchBox({ id, placeholder, stored, search }: SearchBox): () => Html {
  let pause: ReturnType<typeof setTimeout> | undefined

  const wait = ({ currentTarget }: ActEvent<'input'>): void => {
    const box = currentTarget as HTMLInputElement
    clearTimeout(pause)
    pause = setTimeout(() => box.isConnected && search(box.value.trim()), PAUSE_MS)
  }
  const clear = ({ currentTarget }: ActEvent<'click'>): unknown => {
    clearTimeout(pause)
    const box = currentTarget.previousElementSibling as HTMLInputElement
    box.value = ''
    box.focus()
    return search('')
  }
  return () => html`<span class="search-box">
    <input class="input" type="search" id="${id}" value="${stored()}" autocomplete="off" aria-label="بحث"
      placeholder="${placeholder}" ${act('input', wait)}>
    <button type="button" class="btn btn-sm btn-quiet" title="مسح نص البحث" aria-label="مسح نص البحث"
      ${act('click', clear)}>${icon('close')}</button>
  </span>`
}
