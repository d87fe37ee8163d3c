/**
 * Everything that the desktop program needs from its platform. The program uses only this interface, so that
 * the kind of window can be replaced, and tests can run without one.
 */
export interface DesktopShell {
  readonly folders: Folders
  /** False in a source tree. */
  readonly isInstalled: boolean
  /** A file that every update of the program replaces. */
  readonly programFile: string
  /** Creates a window without showing it. */
  createWindow(options: WindowOptions): DesktopWindow
  /** Rejects if the system has no place for tray icons. */
  createTray(options: TrayOptions): Promise<void>
  /** Asks the user for a path. Undefined if he cancels the dialog. */
  choosePath(kind: 'save' | 'open' | 'folder', options: PathDialog): Promise<string | undefined>
  renderPdf(html: string, layout: PageLayout): Promise<Uint8Array>
  /** Prints without a dialog. An empty `deviceName` means the default printer. */
  printPdf(pdf: Uint8Array, deviceName: string): Promise<void>
  /**
   * Opens an address, a folder or a file with the program that the system uses for it. Rejects if there is
   * none.
   */
  open(target: string): Promise<void>
  /** Runs a program of this project in a process of its own. */
  startProgram(program: ChildProgram): RunningProgram
  readonly loginItem: LoginItem
  /** Missing if the system offers none. */
  readonly protection?: TextProtection
  /** Closes the window, the tray icon and the browser. */
  close(): Promise<void>
  /** Starts the program again and ends this run. Call `close` first. */
  relaunch(): void
  /** Ends this run. Call `close` first. */
  quit(): void
}

export interface Folders {
  /** For the program's settings of this user. */
  userData: string
  temporary: string
  /** Missing if there is no such folder. */
  downloads?: string
  /** Undefined if there is no such folder. Windows has to be asked for it, which takes time. */
  documents(): Promise<string | undefined>
}

/** Size and position of the window, in pixels. */
export interface WindowState {
  width: number
  height: number
  x?: number
  y?: number
  isMaximized: boolean
}

export interface WindowOptions {
  title: string
  state: WindowState
  /** The minimum size, if the platform supports one. */
  minimumSize: { width: number; height: number }
  /** The colour of the window until a page has been drawn. */
  background: string
  hasDeveloperTools: boolean
  /** The keys of the window and of its menu. A key that the window handles itself has no `run`. */
  keys: readonly KeyBinding[]
  menu?: Menu
  /** Runs in each page before the page's own scripts. It gets a function that calls the program. */
  pageScript: PageScript
  events: WindowEvents
}

export interface PageScript {
  run(call: ProgramCall, members: unknown): void
  /** The second argument of the script, passed as JSON. */
  members: unknown
}

export type ProgramCall = (member: string, args: readonly unknown[]) => Promise<unknown>

export interface KeyBinding {
  /** For example `Ctrl+Shift+K`. */
  keys: string
  run?(): unknown
}

export interface MenuItem extends Partial<KeyBinding> {
  label: string
}

export interface Menu {
  label: string
  items: readonly (MenuItem | 'separator')[]
}

export interface LoadFailure {
  address: string
  /** The browser's name for the error, such as `ERR_CONNECTION_REFUSED`. */
  reason: string
  /** Another page has replaced this one, or the program has refused it. */
  isAborted: boolean
}

export interface WindowEvents {
  called(member: string, args: readonly unknown[]): unknown
  mayNavigate(address: string): boolean
  /** A page has tried to open a window. The program decides what to do with the address. */
  newWindow(address: string): void
  loaded(): void
  loadFailed(failure: LoadFailure): void
  logged(level: string, text: string, source: string): void
  /** The size or position of the window has changed. */
  changed(): void
  /** The user has closed the window. It can be shown again. */
  closed(): void
}

export interface DesktopWindow {
  readonly address: string
  readonly isVisible: boolean
  readonly state: WindowState
  /** Rejects if the page cannot be loaded. */
  load(address: string): Promise<void>
  /** Loads the page again without using the cache. */
  reload(): Promise<void>
  /** Brings the window to the front, with its last page. */
  show(): Promise<void>
  hide(): Promise<void>
  minimize(): Promise<void>
  toggleMaximized(): Promise<void>
  /** Runs a function in the page. The function can use nothing but its argument. */
  run<T>(script: (argument: T) => void, argument: T): Promise<void>
  /** Shows the print dialog, unless `silent` is set. */
  print(options: { silent: boolean; deviceName: string }): Promise<void>
  /** Deletes the files that earlier runs have cached. */
  clearCache(): Promise<void>
}

export interface TrayOptions {
  icon: string
  tooltip: string
  items: readonly (MenuItem | 'separator')[]
  /** The icon has disappeared, so the window can no longer be opened by it. */
  iconRemoved(): void
}

export interface PathDialog {
  title: string
  /** A folder, a file name or both. */
  proposal?: string
  filters?: readonly FileFilter[]
}

export interface FileFilter {
  name: string
  /** Without the dot; `*` is any. */
  extensions: readonly string[]
}

export interface PageLayout {
  landscape: boolean
}

export interface ChildProgram {
  file: string
  folder: string
  env: NodeJS.ProcessEnv
  printed(text: string): void
  /** Gets what the program writes to its error output, or why it could not be started. */
  failed(text: string): void
  ended(code: number | null): void
}

export interface RunningProgram {
  /**
   * Asks the program to shut down and waits for its end, but not longer than a few seconds. On Windows it
   * would otherwise be killed together with this program.
   */
  stop(): Promise<void>
}

export interface LoginItem {
  isOn(): Promise<boolean>
  /** Starts the program with these arguments whenever the user signs in to the computer. */
  turnOn(args: readonly string[]): Promise<void>
  turnOff(): Promise<void>
}

/** Encrypts texts so that only the same user of the same computer can read them. */
export interface TextProtection {
  protect(text: string): Promise<Uint8Array>
  unprotect(bytes: Uint8Array): Promise<string>
}
