import type { Answer, Failure } from '../../kit/index.ts'

/**
 * The first failure that is not a missing right. A missing right is shown as an empty list, any other failure
 * as an error.
 */
export const failureAmong = (answers: readonly Answer<unknown>[]): Failure | undefined =>
  answers.find((answer): answer is Failure => !answer.ok && answer.status !== 403)
