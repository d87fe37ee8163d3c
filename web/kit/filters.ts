/** What somebody types into the filters of a report or list while that is on its way stays there, although both are drawn anew. */

type Field = HTMLInputElement | HTMLSelectElement

/** A picker goes as a whole. */
const CONTROLS = '[role=search] :is(.picker, :is(input, select):not(.picker *))'

/** What the filters held when the answer was asked for that will be drawn into an element. */
const asked = new WeakMap<Element, Map<string, string>>()

const controlsIn = (place: Element): HTMLElement[] => [...place.querySelectorAll<HTMLElement>(CONTROLS)]

const fieldsOf = (control: HTMLElement): Field[] =>
  control.matches('.picker') ? [...control.querySelectorAll('input')] : [control as Field]

/** The name by which a control is found again: that of a picker is its field's. */
const nameOf = (control: HTMLElement): string => {
  const [first] = fieldsOf(control).filter(({ type }) => type !== 'hidden')
  return first?.id || first?.name || ''
}

const stateOf = (control: HTMLElement): string =>
  JSON.stringify(
    fieldsOf(control).map((field) =>
      field.type === 'checkbox' ? (field as HTMLInputElement).checked : field.value,
    ),
  )

export function noteFilters(place: Element): void {
  asked.set(place, new Map(controlsIn(place).map((control) => [nameOf(control), stateOf(control)])))
}

/** Half a date is no value yet, but it is being typed. */
const isHalfTyped = (control: HTMLElement): boolean =>
  fieldsOf(control).some(({ validity }) => validity.badInput)

/** Each digit of a year makes another day. Whoever is in it may not be through, also where that day has been asked for. */
const isDateInHand = (control: HTMLElement): boolean =>
  control === document.activeElement && (control as HTMLInputElement).type === 'date'

/** Draws an element anew around the filters that have been changed since its answer was asked for. */
export function keepFilters(place: Element, draw: () => void): void {
  const before = asked.get(place)
  if (!before || !place.isConnected) {
    draw()
    return
  }
  const isChanged = (control: HTMLElement) => {
    const state = before.get(nameOf(control))
    return state !== undefined && (state !== stateOf(control) || isHalfTyped(control))
  }
  const kept = controlsIn(place).filter((control) => isChanged(control) || isDateInHand(control))
  const focused = document.activeElement
  for (const control of kept) move(control, document.body, null)
  draw()
  const drawn = new Map(controlsIn(place).map((control) => [nameOf(control), control]))
  for (const control of kept) {
    const successor = drawn.get(nameOf(control))
    if (successor instanceof HTMLSelectElement) choose(successor, control as HTMLSelectElement)
    else if (successor?.parentElement && (isChanged(control) || stateOf(successor) === stateOf(control))) {
      move(control, successor.parentElement, successor)
      successor.remove()
      continue
    }
    control.remove()
  }
  if (focused?.isConnected && focused !== document.activeElement) (focused as HTMLElement).focus()
}

/** Other rows may be offered by now. */
function choose(list: HTMLSelectElement, { value }: HTMLSelectElement): void {
  if ([...list.options].some((option) => option.value === value)) list.value = value
}

/** In a way that leaves the focus and a half-typed date as they are, where the browser knows one. */
function move(control: HTMLElement, parent: Element, before: Element | null): void {
  if ('moveBefore' in parent) parent.moveBefore(control, before)
  else (parent as Element).insertBefore(control, before)
}
