/**
 * All that the platform gives to the desktop program. The program is written against it alone, so that another kind of
 * window can take the place of this one, and tests need none at all.
 */
export interface DesktopShell {
  readonly folders: Folders
  /** False for the tree that somebody works on. */
  readonly isInstalled: boolean
  /** The file that an update of the program replaces. */
  readonly programFile: string
  /** Makes a window that is not to be seen yet. */
  createWindow(options: WindowOptions): DesktopWindow
  /** Raises an error where the system has no place for it. */
  createTray(options: TrayOptions): Promise<void>
  /** Asks the user for a place. Nothing, if he closes the dialog without a choice. */
  choosePath(kind: 'save' | 'open' | 'folder', options: PathDialog): Promise<string | undefined>
  renderPdf(html: string, layout: PageLayout): Promise<Uint8Array>
  /** Prints without a question, on the usual printer if none is named. */
  printPdf(pdf: Uint8Array, deviceName: string): Promise<void>
  /** Opens an address, a folder or a file with what the system has for it; raises an error if it has nothing. */
  open(target: string): Promise<void>
  /** Starts a program of this project's that runs beside this one. */
  startProgram(program: Program): RunningProgram
  readonly loginItem: LoginItem
  /** Missing where the system has no such thing. */
  readonly protection?: TextProtection
  /** Takes away all that is to be seen of the program. */
  close(): Promise<void>
  /** Starts the program anew and ends this run, which has been closed. */
  relaunch(): void
  /** Ends this run, which has been closed. */
  quit(): void
}

export interface Folders {
  /** The program's settings for this user. */
  userData: string
  temporary: string
  /** Missing where the system does not tell. */
  downloads?: string
  /** The same for the documents, of which Windows has to be asked. */
  documents(): Promise<string | undefined>
}

/** Where the window stands on the screen, in pixels. */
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
  /** Where the platform lets a window have such a thing. */
  smallest: { width: number; height: number }
  /** What is to be seen until a page has been drawn. */
  background: string
  hasDeveloperTools: boolean
  /** The keys of the window and of its menu; those that the window knows by itself have nothing to run. */
  keys: readonly KeyBinding[]
  menu?: Menu
  /** Runs in each page before its own scripts do, and is given the way to the program. */
  pageScript: PageScript
  events: WindowEvents
}

export interface PageScript {
  run(call: HostCall, members: unknown): void
  /** What the script is given besides; it travels as JSON. */
  members: unknown
}

export type HostCall = (member: string, args: readonly unknown[]) => Promise<unknown>

export interface KeyBinding {
  /** Such as `Ctrl+Shift+K`. */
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
  /** The page engine's name for it, such as `ERR_CONNECTION_REFUSED`. */
  reason: string
  /** Another page has taken its place, or the program has forbidden it. */
  isAborted: boolean
}

export interface WindowEvents {
  called(member: string, args: readonly unknown[]): unknown
  /** Whether a page may lead the window there. */
  mayNavigate(address: string): boolean
  /** A page has asked for a window of its own, which it does not get. */
  newWindow(address: string): void
  loaded(): void
  loadFailed(failure: LoadFailure): void
  logged(level: string, text: string, place: string): void
  /** The window has another size or place. */
  changed(): void
  /** The user has closed the window. It can be shown again. */
  closed(): void
}

export interface DesktopWindow {
  readonly address: string
  readonly isVisible: boolean
  readonly state: WindowState
  /** Raises an error if the page cannot be had. */
  load(address: string): Promise<void>
  /** Fetches everything anew. */
  reload(): Promise<void>
  /** Brings the window to the front, with the page that it had. */
  show(): Promise<void>
  hide(): Promise<void>
  minimize(): Promise<void>
  toggleMaximized(): Promise<void>
  /** Runs a function in the page, which knows nothing but its argument. */
  run<T>(script: (argument: T) => void, argument: T): Promise<void>
  /** Asks the user how, unless it is to be silent. */
  print(options: { silent: boolean; deviceName: string }): Promise<void>
  /** Forgets what earlier runs have fetched. */
  clearCache(): Promise<void>
}

export interface TrayOptions {
  icon: string
  tooltip: string
  items: readonly (MenuItem | 'separator')[]
  /** The icon is gone, and nobody reaches the program by it any more. */
  gone(): void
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

export interface Program {
  file: string
  folder: string
  env: NodeJS.ProcessEnv
  printed(text: string): void
  failed(text: string): void
  ended(code: number | null): void
}

export interface RunningProgram {
  /**
   * Tells it to end in order, and waits until it has, but not for ever. On Windows it would otherwise be ended on the
   * spot together with this program.
   */
  stop(): Promise<void>
}

export interface LoginItem {
  isOn(): Promise<boolean>
  /** Starts the program with these arguments whenever the user signs in at the computer. */
  turnOn(args: readonly string[]): Promise<void>
  turnOff(): Promise<void>
}

/** Texts that only the same user of the same computer can read again. */
export interface TextProtection {
  protect(text: string): Promise<Uint8Array>
  unprotect(bytes: Uint8Array): Promise<string>
}
