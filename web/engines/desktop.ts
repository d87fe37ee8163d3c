import type { FileResult } from '../kit/bridge.ts'
import { showToast } from '../kit/toast.ts'

interface Wording {
  /** The success message for an answer, or nothing if it was no success. */
  done(answer: FileResult): string | false | undefined
  /** Prefixes of the error message: if the desktop program refused, and if the call itself failed. */
  refused?: string
  failed: string
}

/** Calls a file function of the desktop program and shows its result. A cancelled dialog shows nothing. */
export async function callDesktop(
  ask: () => Promise<FileResult>,
  { done, refused = '', failed }: Wording,
): Promise<FileResult> {
  try {
    const answer = await ask()
    const success = done(answer)
    if (success) showToast(success, 'success')
    else if (!answer.canceled && answer.error) showToast(refused + answer.error, 'error')
    return answer
  } catch (cause) {
    console.error(cause)
    const error = cause instanceof Error ? cause.message : String(cause)
    showToast(failed + error, 'error')
    return { success: false, error }
  }
}
