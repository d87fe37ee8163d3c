import { reportFailure } from '../../kit/index.ts'
import { hideAlert, showAlert } from './alert.ts'
import { byId, typed } from './forms.ts'

type Fields = Record<string, string>

/** What a field has to hold before its step may be left. */
export interface Check {
  name: string
  /** Without a test of its own, a field has to hold anything at all. */
  isRight?(value: string, fields: Fields): boolean
  message: string
}

export interface WizardSettings {
  /** By the number of the step. */
  checks: Record<number, readonly Check[]>
  onShow?(step: number): void
  /** Sends everything, by the button of the last step. */
  finish(button: HTMLButtonElement): Promise<unknown>
}

export interface Wizard {
  /** The step that is shown. Setting it goes there without any check. */
  currentStep: number
  goToNextStep(): void
  goToPrevStep(): void
  validateCurrentStep(): boolean
  updateStepUI(): void
}

/** Leads through the form `wizard`, whose sections are the steps; the list `steps` shows how far one has come. */
export function startWizard({ checks, onShow, finish }: WizardSettings): Wizard {
  const form = byId<HTMLFormElement>('wizard')
  const panels = [...form.querySelectorAll('section')]
  const markers = [...byId('steps').children]
  let current = 1

  const shown = () => panels[current - 1] as HTMLElement
  const beginStep = () => shown().querySelector<HTMLElement>('.input, [type=submit]')?.focus()
  const moveTo = (step: number) => {
    wizard.currentStep = step
    beginStep()
  }
  const wizard: Wizard = {
    get currentStep() {
      return current
    },
    set currentStep(step) {
      current = step
      wizard.updateStepUI()
    },
    goToNextStep() {
      if (wizard.validateCurrentStep() && current < panels.length) moveTo(current + 1)
    },
    goToPrevStep() {
      if (current > 1) moveTo(current - 1)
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
  }

  form.addEventListener('submit', (event) => {
    event.preventDefault()
    if (current < panels.length) wizard.goToNextStep()
    else finish(shown().querySelector('[type=submit]') as HTMLButtonElement).catch(reportFailure)
  })
  for (const button of form.querySelectorAll('.back')) button.addEventListener('click', wizard.goToPrevStep)
  wizard.updateStepUI()
  beginStep()
  return wizard
}

/** Tells of the first thing that is amiss, and goes there. */
function isComplete(panel: HTMLElement, checks: readonly Check[]): boolean {
  hideAlert()
  const fields = typed<Fields>(panel)
  const failed = checks.find(({ name, isRight = Boolean }) => !isRight(fields[name] ?? '', fields))
  if (!failed) return true
  showAlert(failed.message)
  const control = panel.querySelector(`[name=${failed.name}]`) as HTMLInputElement
  control.ariaInvalid = 'true'
  control.addEventListener('input', () => control.removeAttribute('aria-invalid'), { once: true })
  control.focus()
  return false
}
