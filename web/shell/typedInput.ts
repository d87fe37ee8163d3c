/** Keeps in view what somebody has typed into the open screen and not saved yet, so that no refresh takes it away. */
import { viewContainer } from './router.ts'

type Field = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement

/** What each field held when the user came to it. */
const before = new Map<Field, string | boolean>()

export function watchInput(): void {
  document.addEventListener('focusin', ({ target }) => {
    const isField = target instanceof Element && target.matches('form :is(input, select, textarea)')
    if (isField && viewContainer()?.contains(target) && !before.has(target as Field))
      before.set(target as Field, stateOf(target as Field))
  })
}

export function holdsUnsavedInput(): boolean {
  for (const field of before.keys()) if (!field.isConnected) before.delete(field)
  return [...before].some(([field, state]) => stateOf(field) !== state)
}

/** For a form that stays on the screen after its input has been saved. */
export function inputSaved(form: HTMLFormElement): void {
  for (const field of before.keys()) if (form.contains(field)) before.set(field, stateOf(field))
}

function stateOf(field: Field): string | boolean {
  return field.type === 'checkbox' || field.type === 'radio'
    ? (field as HTMLInputElement).checked
    : field.value
}
