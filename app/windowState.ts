import { JsonFile } from './services/jsonFile.ts'
import type { DesktopWindow, WindowState } from './shell/shell.ts'

const DEFAULT_STATE: WindowState = { width: 1366, height: 860, isMaximized: false }

/** Stores size and position of the window between runs. */
export class WindowStateFile {
  readonly #file: JsonFile<WindowState>

  constructor(path: string) {
    this.#file = new JsonFile(path)
  }

  loadWindowState(): WindowState {
    try {
      const { width, height, x, y, isMaximized = false } = this.#file.read() ?? DEFAULT_STATE
      return {
        width: width || DEFAULT_STATE.width,
        height: height || DEFAULT_STATE.height,
        x,
        y,
        isMaximized,
      }
    } catch {
      return DEFAULT_STATE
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
