/** The tax authority's systems: one to try things out, and the real one. */
export type Environment = 'preprod' | 'prod'

/** Whether a submission still says something of its invoice: what was tried out does not, once a company files for real. */
export const isBinding = (submission: { environment: string }, inForce: string): boolean =>
  submission.environment === 'prod' || submission.environment === inForce
