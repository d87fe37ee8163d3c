import type { Answer, Failure } from '../../kit/index.ts'

/** What an administrator may not see reads as empty. Any other failure must not pass for emptiness. */
export const failureAmong = (answers: readonly Answer<unknown>[]): Failure | undefined =>
  answers.find((answer): answer is Failure => !answer.ok && answer.status !== 403)
