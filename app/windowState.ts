import { JsonFile } from './services/jsonFile.ts'
import type { DesktopWindow, WindowState } from './shell/shell.ts'

const USUAL: WindowState = { width: 1366, height: 860, isMaximized: false }

/** Stores size and position of the window between runs. */
export class WindowStateFile {
  readonly #file: JsonFile<WindowState>

  constructor(path: string) {
    this.#file = new JsonFile(path)
  }

  loadWindowState(): WindowState {
    try {
      const { width, height, x, y, isMaximized = false } = this.#file.read() ?? USUAL
      return { width: width || USUAL.width, height: height || USUAL.height, x, y, isMaximized }
    } catch {
      return USUAL
    }
  }

  saveWindowState({ state }: DesktopWindow): void {
    try {
      this.#file.write(state)
    } catch (error) {
      console.warn('Failed to save window state:', (error as Error).message)
    }
  }
}
