/** Repairs and services that subjects bring to the start of the server, in the order in which they run. */
const STEPS = {
  chart: '[Server] Subaccount sync warning:',
  notifications: '[Server] Notification startup reconciliation warning:',
  backup: '[Server] Auto-daily backup startup warning:',
}

export type StartupStep = keyof typeof STEPS

const registered = new Map<StartupStep, () => void | Promise<void>>()

/** Called by the module that owns the step, when it is loaded. */
export function onStartup(step: StartupStep, run: () => void | Promise<void>): void {
  registered.set(step, run)
}

/** Runs every step that a subject has registered. A failing one is reported, and the start goes on. */
export async function runStartupSteps(): Promise<void> {
  for (const [step, warning] of Object.entries(STEPS) as [StartupStep, string][]) {
    await runStartupStep(step).catch((error: Error) => console.warn(warning, error.message))
  }
}

export async function runStartupStep(step: StartupStep): Promise<void> {
  await registered.get(step)?.()
}
