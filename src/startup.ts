/**
 * Steps that modules add to the start of the server, in the order in which they run. Each has the warning to
 * log if it fails.
 */
const STEPS = {
  chart: '[Server] Subaccount sync warning:',
  production: '[Server] Earlier production costs warning:',
  einvoices: '[Server] Interrupted e-invoices warning:',
  notifications: '[Server] Notification startup reconciliation warning:',
  backup: '[Server] Auto-daily backup startup warning:',
}

export type StartupStep = keyof typeof STEPS

type StepFunction = () => void | Promise<void>

const registered: { step: StartupStep; run: StepFunction }[] = []

/** Adds a function to a step. Modules call this when they are loaded. */
export function onStartup(step: StartupStep, run: StepFunction): void {
  registered.push({ step, run })
}

/** Runs all steps. An error is logged, and the start continues. */
export async function runStartupSteps(): Promise<void> {
  for (const [step, warning] of Object.entries(STEPS))
    await runStartupStep(step as StartupStep, (error) => console.warn(warning, error.message))
}

/** Runs all functions of a step, even if some of them fail. */
export async function runStartupStep(step: StartupStep, onFailure: (error: Error) => void): Promise<void> {
  for (const part of registered) {
    if (part.step !== step) continue
    try {
      await part.run()
    } catch (error) {
      onFailure(error as Error)
    }
  }
}
