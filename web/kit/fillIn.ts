/**
 * Choices fill in other fields, such as the cost of a product. If the choice has to wait for an answer, the user may
 * have typed into these fields meanwhile. What was typed after the choice stays.
 */

type Control = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement

interface Typed {
  value: string
  /** The position among all inputs of the page. */
  position: number
}

/** The user's last input in each control. Changes by scripts do not count. */
const lastTyped = new WeakMap<EventTarget, Typed>()
let inputCount = 0

if (typeof document !== 'undefined')
  addEventListener(
    'input',
    ({ target, isTrusted }) => {
      if (isTrusted && target)
        lastTyped.set(target, { value: (target as Control).value, position: ++inputCount })
    },
    true,
  )

/** Whether the user has typed or chosen the shown value. Choices in other fields must then leave it as it is. */
export const isEntered = (control: Control): boolean => lastTyped.get(control)?.value === control.value

/** Writes a typed value in its usual form, such as 08:15 for 815. It still counts as typed. */
export function completeTyped(control: Control, value: string): void {
  const typed = lastTyped.get(control)
  if (typed) typed.value = value
  control.value = value
}

/** Makes a choice, without what it would overwrite. `chosenIn` is any element of the form. */
export type FillIn = (chosenIn: Element, choose: () => void) => void

/** Call it when the user types what to choose, and the returned function once the answer has arrived. */
export function beginChoice(): FillIn {
  const begin = inputCount
  return (chosenIn, choose) => {
    // A form that waits behind another dialog is not part of the document.
    const form = chosenIn.getRootNode() as ParentNode
    const controls = [...form.querySelectorAll<Control>(':is(input, select, textarea):not(.picker *)')]
    const before = new Map(controls.map((control) => [control, control.value]))
    const isTypedSince = (control: Control) => {
      const typed = lastTyped.get(control)
      return typed !== undefined && typed.position > begin && typed.value === before.get(control)
    }
    const kept = controls.filter(isTypedSince)
    choose()
    for (const control of kept) restore(control, before.get(control) as string)
    const focused = document.activeElement as Control
    // Typing replaces the filled in amount, as if it had been there when the user entered the field.
    if (focused instanceof HTMLInputElement && before.has(focused) && !kept.includes(focused))
      if (focused.value !== before.get(focused)) focused.select()
  }
}

function restore(control: Control, value: string): void {
  if (control.value === value) return
  if (control instanceof HTMLSelectElement && ![...control.options].some((option) => option.value === value))
    return
  control.value = value
  // Totals and dependent fields follow.
  for (const type of ['input', 'change']) control.dispatchEvent(new Event(type, { bubbles: true }))
}
