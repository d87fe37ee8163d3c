/*
 * Asks the shell for a path to save or open and wraps the answer so that callers can branch on
 * `canceled`; an empty answer counts as cancelled.
 */
import { basename, join } from 'node:path'
import type { DesktopShell, FileFilter } from '../shell/shell.ts'

export type PickedPath =
  { canceled: true; error?: string } | { canceled: false; filePath: string; fileName: string }

export const ANY_FILE: FileFilter = { name: 'جميع الملفات (*.*)', extensions: ['*'] }

interface Question {
  title: string
  /** The folder in which the dialog starts, if the system has one. */
  folder?: string
  fileName?: string
  filters: readonly FileFilter[]
}

export async function pickPath(
  shell: DesktopShell,
  kind: 'save' | 'open',
  { title, folder, fileName = '', filters }: Question,
): Promise<PickedPath> {
  // Without a folder the bare name is proposed. With a folder but no name, `join` gives the folder
  // itself.
  const proposal = folder ? join(folder, fileName) : fileName
  const filePath = await shell.choosePath(kind, { title, proposal, filters })
  return filePath ? { canceled: false, filePath, fileName: basename(filePath) } : { canceled: true }
}
