/**
 * Keeps what a user types into the filters of a report or list while its answer is loading, although drawing
 * the answer replaces the filters too.
 */

type Field = HTMLInputElement | HTMLSelectElement

/** A picker is moved as one element. */
const CONTROLS = '[role=search] :is(.picker, :is(input, select):not(.picker *))'

/** The filter values at the time of the request, by the element that its answer will be drawn into. */
const requestedStates = new WeakMap<Element, Map<string, string>>()

const controlsIn = (place: Element): HTMLElement[] => [...place.querySelectorAll<HTMLElement>(CONTROLS)]

const fieldsOf = (control: HTMLElement): Field[] =>
  control.matches('.picker') ? [...control.querySelectorAll('input')] : [control as Field]

/** Identifies a control across redraws. A picker is identified by its visible field. */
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

export function rememberFilters(place: Element): void {
  requestedStates.set(place, new Map(controlsIn(place).map((control) => [nameOf(control), stateOf(control)])))
}

/** A partly typed date has an empty value, and would look unchanged. */
const isHalfTyped = (control: HTMLElement): boolean =>
  fieldsOf(control).some(({ validity }) => validity.badInput)

/**
 * Each typed digit of the year gives another valid date, so a focused date field may be unfinished even if
 * its value has been requested.
 */
const isDateBeingTyped = (control: HTMLElement): boolean =>
  control === document.activeElement && (control as HTMLInputElement).type === 'date'

/** Redraws an element, but keeps the filter controls that have changed since the request. */
export function keepFilters(place: Element, draw: () => void): void {
  const before = requestedStates.get(place)
  if (!before || !place.isConnected) {
    draw()
    return
  }
  const isChanged = (control: HTMLElement) => {
    const state = before.get(nameOf(control))
    return state !== undefined && (state !== stateOf(control) || isHalfTyped(control))
  }
  const kept = controlsIn(place).filter((control) => isChanged(control) || isDateBeingTyped(control))
  const focused = document.activeElement
  for (const control of kept) moveControl(control, document.body, null)
  draw()
  const drawn = new Map(controlsIn(place).map((control) => [nameOf(control), control]))
  for (const control of kept) {
    const successor = drawn.get(nameOf(control))
    if (successor instanceof HTMLSelectElement) selectIfOffered(successor, control as HTMLSelectElement)
    else if (successor?.parentElement && (isChanged(control) || stateOf(successor) === stateOf(control))) {
      moveControl(control, successor.parentElement, successor)
      successor.remove()
      continue
    }
    control.remove()
  }
  if (focused?.isConnected && focused !== document.activeElement) (focused as HTMLElement).focus()
}

/** The redrawn list may no longer offer the value. */
function selectIfOffered(list: HTMLSelectElement, { value }: HTMLSelectElement): void {
  if ([...list.options].some((option) => option.value === value)) list.value = value
}

/** `moveBefore` keeps the focus and partly typed dates. Browsers without it lose both. */
function moveControl(control: HTMLElement, parent: Element, before: Element | null): void {
  if ('moveBefore' in parent) parent.moveBefore(control, before)
  else (parent as Element).insertBefore(control, before)
}
