import { isDiskFull } from './db/files.ts'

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

export const STARTUP_STEPS = Object.keys(STEPS) as StartupStep[]

/**
 * Steps that the running server repeats anyway. All others complete the data of companies, so they also run
 * when the server opens other data.
 */
const REPEATED: readonly StartupStep[] = ['notifications', 'backup']

const registered: { step: StartupStep; run: () => unknown }[] = []

/** Adds a function to a step. It must be synchronous. Modules call this when they are loaded. */
export function onStartup(step: StartupStep, run: () => unknown): void {
  registered.push({ step, run })
}

/** Runs all steps. Errors are logged, and the start continues. Only a full disk ends it. */
export const runStartupSteps = (): void => runSteps(STARTUP_STEPS)

/** Completes data that the running server has just opened. They may come from an earlier version. */
export const completeOpenedData = (): void =>
  runSteps(STARTUP_STEPS.filter((step) => !REPEATED.includes(step)))

/** Throws if the disk is full, because this version cannot work with data that are only partly completed. */
function runSteps(steps: readonly StartupStep[]): void {
  for (const step of steps)
    runStartupStep(step, (error) => {
      if (isDiskFull(error) && !REPEATED.includes(step)) throw error
      console.warn(STEPS[step], error.message)
    })
}

/** Runs all functions of a step, even if some of them fail. */
export function runStartupStep(step: StartupStep, onFailure: (error: Error) => void): void {
  for (const part of registered) {
    if (part.step !== step) continue
    try {
      if (part.run() instanceof Promise) throw new TypeError('Steps of the start must be synchronous.')
    } catch (error) {
      onFailure(error as Error)
    }
  }
}
