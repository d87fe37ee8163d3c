import { escapeHtml, hasArabicLetter } from '../../core/text.ts'
import { fitCells } from './cells.ts'
import { describeFields } from './described.ts'
import { keepFilters } from './filters.ts'
import { keepFocus } from './focus.ts'

/** Markup in which every value from outside has been escaped. Only `html` and `raw` make it. */
class Html {
  readonly #markup: string

  constructor(markup: string) {
    this.#markup = markup
  }

  toString(): string {
    return this.#markup
  }
}

export type { Html }

export const isHtml = (value: unknown): value is Html => value instanceof Html

/** What may stand in a template. Of the truth values nothing is shown, so that `condition && html` reads well. */
export type Insert = Html | string | number | bigint | boolean | null | undefined | readonly Insert[]

/** `count && html` shows a 0 where nothing was meant: a value that is either 0 or markup does not compile. */
type NoStrayZero<T> = 0 extends T ? (number extends T ? T : Exclude<T, 0>) : T

/**
 * Markup with its values escaped; lists are joined. Attributes stand in double quotes: `title="${name}"`. A `<bdi>` reads
 * from right to left as soon as its value has an Arabic letter.
 */
export function html<Values extends Insert[]>(
  texts: TemplateStringsArray,
  ...values: { [I in keyof Values]: NoStrayZero<Values[I]> }
): Html {
  return new Html(
    texts
      .map((text, i) => {
        const markup = markupOf(values[i])
        return withDirection(text, markup) + markup
      })
      .join(''),
  )
}

/**
 * The text before a value. By itself a browser takes the direction of a `<bdi>` from its first letter, and would turn round
 * an Arabic name that begins with a Latin word, such as a brand. A tag that says its own direction keeps it.
 */
function withDirection(text: string, value: string): string {
  const tag = text.lastIndexOf('<')
  const opensBdi = text.startsWith('<bdi', tag) && text.endsWith('>') && !text.includes(' dir=', tag)
  return opensBdi && hasArabicLetter(value) ? `${text.slice(0, -1)} dir="rtl">` : text
}

/** Takes a text for markup as it is. Never for anything that a user, a file or another system has written. */
export function raw(trustedMarkup: string): Html {
  return new Html(trustedMarkup)
}

/** Replaces what an element shows. Whoever works by keyboard stays where he was, as does what he types into filters. */
export function render(element: Element, content: Html): void {
  keepFocus(element, () => {
    keepFilters(element, () => {
      element.innerHTML = content.toString()
    })
    fitCells(element)
    describeFields(element)
  })
}

function markupOf(value: Insert): string {
  if (value instanceof Html) return value.toString()
  if (Array.isArray(value)) return value.map(markupOf).join('')
  return typeof value === 'boolean' ? '' : escapeHtml(value)
}
