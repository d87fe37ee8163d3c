/** What the desktop window offers to its pages. Each part adds the members that it needs. */
export interface DesktopBridge {
  isDesktop?: boolean
  openDesktopLogin?(): unknown
  /** Opens a document for printing. */
  printHtml?(document: string, options: object): Promise<SavedFile>
  exportPdf?(document: string, options: object): Promise<SavedFile>
  saveFileDialog?(file: {
    defaultFileName: string
    /** The content in Base64. */
    bufferBase64: string
    title: string
  }): Promise<SavedFile>
}

/** What became of a file that the user was asked about. */
export interface SavedFile {
  success?: boolean
  canceled?: boolean
  error?: string
  filePath?: string
  fileName?: string
}

/** The desktop window around this page, or null in a plain browser. */
export function bridge(): DesktopBridge | null {
  return globalThis.zorozirerIdazere ?? null
}
