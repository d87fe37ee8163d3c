/*
 * Names the user's standard folders. Most are settled when `knownFolders` is called, but the
 * documents folder waits for its first request, because on Windows it takes a run of PowerShell.
 */
import { existsSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { join } from 'node:path'
import { userDataFolder } from '../userFolder.ts'
import { powerShell } from './powerShell.ts'
import type { Folders } from './shell.ts'

export function knownFolders(): Folders {
  let documents: Promise<string | undefined> | undefined
  return {
    userData: userDataFolder(),
    temporary: tmpdir(),
    downloads: inHome('Downloads'),
    documents() {
      // Keeps the promise and not its result, so that overlapping calls share one lookup.
      documents ??= process.platform === 'win32' ? documentsOnWindows() : Promise.resolve(inHome('Documents'))
      return documents
    },
  }
}

/**
 * Gives undefined if the folder does not exist.
 */
const inHome = (name: string): string | undefined =>
  [join(homedir(), name)].find((folder) => existsSync(folder))

/** Asks Windows for the folder, because OneDrive moves it and names it in the user's language. */
async function documentsOnWindows(): Promise<string | undefined> {
  try {
    // An empty answer becomes undefined. Only a failed run falls back to the home folder.
    return (await powerShell("$answer = [Environment]::GetFolderPath('MyDocuments')")) || undefined
  } catch (error) {
    console.warn('[QORVELIUM Desktop] The documents are not found:', (error as Error).message)
    return inHome('Documents')
  }
}
