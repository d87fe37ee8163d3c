import { escapeHtml, hasArabicLetter, keepLatinNames } from '../../core/text.ts'
import { fitCells } from './cells.ts'
import { describeFields } from './described.ts'
import { keepFilters } from './filters.ts'
import { keepFocus } from './focus.ts'

/** Markup whose inserted values are escaped. Only `html` and `raw` create it. */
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

/**
 * Values that a template accepts. Booleans, null and undefined print nothing, so `condition && html` works.
 */
export type Insert = Html | string | number | bigint | boolean | null | undefined | readonly Insert[]

/** `count && html` would print a stray 0, so a value that is either 0 or markup does not compile. */
type NoStrayZero<T> = 0 extends T ? (number extends T ? T : Exclude<T, 0>) : T

/**
 * Markup with its values escaped and its lists joined. Attributes need double quotes: `title="${name}"`. A
 * `<bdi>` gets `dir="rtl"` if its value contains an Arabic letter. Latin names keep their order.
 */
export function html<Values extends Insert[]>(
  texts: TemplateStringsArray,
  ...values: { [I in keyof Values]: NoStrayZero<Values[I]> }
): Html {
  return new Html(
    texts
      .map((text, i) => {
        const markup = markupOf(values[i], texts, i)
        return withDirection(text, markup) + markup
      })
      .join(''),
  )
}

/**
 * Returns the text before a value, with `dir="rtl"` added to an opening `<bdi>` if the value is Arabic.
 * Browsers take the direction from the first letter, which reverses an Arabic name that starts with a Latin
 * brand. An explicit `dir` stays.
 */
function withDirection(text: string, value: string): string {
  const tag = text.lastIndexOf('<')
  const opensBdi = text.startsWith('<bdi', tag) && text.endsWith('>') && !text.includes(' dir=', tag)
  return opensBdi && hasArabicLetter(value) ? `${text.slice(0, -1)} dir="rtl">` : text
}

/** Whether the value at position `i` is inserted into an attribute or a text field, from which pages read it again. */
const isFieldValue = (texts: TemplateStringsArray, i: number): boolean =>
  /="[^"]*$/.test(texts.slice(0, i + 1).join('')) || /^<\/textarea/.test(texts[i + 1] ?? '')

/** Treats a text as markup, unescaped. Never use it for text from a user, a file or another system. */
export function raw(trustedMarkup: string): Html {
  return new Html(trustedMarkup)
}

/** Replaces the content of an element. Keyboard focus and values being typed into filters are kept. */
export function render(element: Element, content: Html): void {
  keepFocus(element, () => {
    keepFilters(element, () => {
      element.innerHTML = content.toString()
    })
    fitCells(element)
    describeFields(element)
  })
}

function markupOf(value: Insert, texts: TemplateStringsArray, i: number): string {
  if (value instanceof Html) return value.toString()
  if (Array.isArray(value)) return value.map((one) => markupOf(one, texts, i)).join('')
  if (typeof value === 'boolean') return ''
  const text = escapeHtml(value)
  const shown = keepLatinNames(text)
  return shown === text || isFieldValue(texts, i) ? text : shown
}
