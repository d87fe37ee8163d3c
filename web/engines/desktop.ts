import type { SavedFile } from '../kit/bridge.ts'
import { showToast } from '../kit/toast.ts'

interface Wording {
  /** What to say of an answer that means success, or nothing. */
  done(answer: SavedFile): string | false | undefined
  /** Stand in front of the reason: when the desktop window has refused, and when it could not be asked. */
  refused?: string
  failed: string
}

/** Hands a file to the desktop window and tells the user what came of it. Whoever cancels knows that himself. */
export async function throughBridge(
  ask: () => Promise<SavedFile>,
  { done, refused = '', failed }: Wording,
): Promise<SavedFile> {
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
