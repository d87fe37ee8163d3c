/** Forms in several steps, on the pages for the first run and for signing up. */
import { reportFailure } from '../../kit/index.ts'
import { hideAlert, showAlert } from './alert.ts'
import { byId, readValues } from './forms.ts'

type Fields = Record<string, string>

/** A condition that a field must meet before its step can be left. */
export interface Check {
  name: string
  /** By default, the field must not be empty. */
  isValid?(value: string, fields: Fields): boolean
  message: string
}

export interface WizardSettings {
  /** By step number. */
  checks: Record<number, readonly Check[]>
  onShow?(step: number): void
  /** Checks on the server what a page cannot know. The step is left if the result is true. */
  onLeave?(step: number, button: HTMLButtonElement): Promise<boolean>
  /** Sends the whole form. The button is that of the last step. */
  finish(button: HTMLButtonElement): Promise<unknown>
}

export interface Wizard {
  /** The visible step. Setting it opens another step without any check. */
  currentStep: number
  goToNextStep(): Promise<void>
  goToPrevStep(): void
  validateCurrentStep(): boolean
  updateStepUI(): void
  /** Opens the step of a field with an error, and shows the message. */
  pointTo(field: HTMLInputElement, message: string): void
}

/** Controls the form `wizard`, whose sections are the steps. The list `steps` shows the progress. */
export function startWizard({ checks, onShow, onLeave, finish }: WizardSettings): Wizard {
  const form = byId<HTMLFormElement>('wizard')
  const panels = [...form.querySelectorAll('section')]
  const markers = [...byId('steps').children]
  let current = 1

  const shown = () => panels[current - 1] as HTMLElement
  const button = () => shown().querySelector('[type=submit]') as HTMLButtonElement
  const focusFirstField = () => shown().querySelector<HTMLElement>('.input, [type=submit]')?.focus()
  const show = (step: number) => {
    current = step
    wizard.updateStepUI()
    focusFirstField()
  }
  const wizard: Wizard = {
    get currentStep() {
      return current
    },
    set currentStep(step) {
      const before = current
      show(step)
      keepInHistory(before, step)
    },
    async goToNextStep() {
      const step = current
      if (!wizard.validateCurrentStep() || step === panels.length) return
      const isLeft = !onLeave || (await onLeave(step, button()))
      if (isLeft && step === current) wizard.currentStep = step + 1
    },
    goToPrevStep() {
      if (current > 1) wizard.currentStep = current - 1
    },
    validateCurrentStep: () => isComplete(shown(), checks[current] ?? []),
    updateStepUI() {
      hideAlert()
      for (const panel of panels) panel.hidden = panel !== shown()
      for (const [index, marker] of markers.entries()) {
        marker.classList.toggle('completed', index + 1 < current)
        marker.classList.toggle('active', index + 1 === current)
        marker.ariaCurrent = index + 1 === current ? 'step' : null
      }
      byId('progress').style.inlineSize = `${((current - 1) / (panels.length - 1)) * 100}%`
      onShow?.(current)
    },
    pointTo(field, message) {
      const step = panels.findIndex((panel) => panel.contains(field)) + 1
      if (step !== current) wizard.currentStep = step
      showFieldError(field, message)
    },
  }

  /** Checks every step, because some may have been skipped by the browser's buttons or after a reload. */
  const isReady = () =>
    panels.every((panel, i) => {
      const wrong = findFirstError(panel, checks[i + 1] ?? [])
      if (wrong) wizard.pointTo(wrong.field, wrong.message)
      return !wrong
    })

  form.addEventListener('submit', (event) => {
    event.preventDefault()
    const going = current < panels.length ? wizard.goToNextStep() : isReady() && finish(button())
    if (going) going.catch(reportFailure)
  })
  for (const back of form.querySelectorAll('.back')) back.addEventListener('click', wizard.goToPrevStep)
  addEventListener('popstate', ({ state }) => {
    const step = stepOf(state)
    if (step !== current) show(step)
  })
  // After a reload the fields are empty, so the wizard starts with the first step.
  if (stepOf(history.state) > 1) history.go(1 - stepOf(history.state))
  wizard.updateStepUI()
  focusFirstField()
  return wizard
}

const stepOf = (state: { step?: number } | null): number => state?.step ?? 1

/** Each step has an entry in the browser's history, so that the back button leads to the previous one. */
function keepInHistory(before: number, step: number): void {
  if (step < before) history.go(step - before)
  for (let next = before + 1; next <= step; next++) history.pushState({ step: next }, '')
}

/** Shows the first error of a step and focuses its field. */
function isComplete(panel: HTMLElement, checks: readonly Check[]): boolean {
  hideAlert()
  const wrong = findFirstError(panel, checks)
  if (wrong) showFieldError(wrong.field, wrong.message)
  return !wrong
}

function findFirstError(panel: HTMLElement, checks: readonly Check[]) {
  const fields = readValues<Fields>(panel)
  const failed = checks.find(({ name, isValid = Boolean }) => !isValid(fields[name] ?? '', fields))
  if (!failed) return undefined
  return { field: panel.querySelector(`[name=${failed.name}]`) as HTMLInputElement, message: failed.message }
}

function showFieldError(field: HTMLInputElement, message: string): void {
  showAlert(message)
  field.ariaInvalid = 'true'
  field.addEventListener('input', () => field.removeAttribute('aria-invalid'), { once: true })
  field.focus()
}
