/*
 * Shows the system's own file dialogs by running another program: PowerShell, `osascript` or
 * `zenity`. `choosePath` picks one by platform, and each branch translates the same request into
 * that program's terms. The chosen path comes back as text, and a cancelled dialog gives
 * undefined.
 */
import { execFile } from 'node:child_process'
import { homedir } from 'node:os'
import { basename, dirname } from 'node:path'
import { powerShell } from './powerShell.ts'
import type { DesktopShell, FileFilter, PathDialog } from './shell.ts'

type Kind = Parameters<DesktopShell['choosePath']>[0]

/**
 * `any` is the platform's pattern for all files. With `*.*`, the extensions `png` and `*` become
 * `*.png` and `*.*`.
 */
const patterns = ({ extensions }: FileFilter, any: string): string[] =>
  extensions.map((extension) => (extension === '*' ? any : `*.${extension}`))

export function choosePath(kind: Kind, dialog: PathDialog): Promise<string | undefined> {
  if (process.platform === 'win32') return onWindows(kind, dialog)
  return process.platform === 'darwin' ? onMac(kind, dialog) : onLinux(kind, dialog)
}

/**
 * Each script prepares `$dialog` and a block `$chosen`. The block runs only after OK, because the
 * path is not known earlier. Texts come from environment variables, so quotes in them cannot break
 * the script.
 */
const WINDOWS_DIALOGS: Record<Kind, string> = {
  save: fileDialog('SaveFileDialog'),
  open: fileDialog('OpenFileDialog'),
  folder: `$dialog = New-Object Windows.Forms.FolderBrowserDialog
$dialog.Description = $env:DIALOG_TITLE; $dialog.SelectedPath = $env:DIALOG_FOLDER
$chosen = { $dialog.SelectedPath }`,
}

function fileDialog(name: string): string {
  return `$dialog = New-Object Windows.Forms.${name}
$dialog.Title = $env:DIALOG_TITLE; $dialog.InitialDirectory = $env:DIALOG_FOLDER
$dialog.FileName = $env:DIALOG_FILE; $dialog.Filter = $env:DIALOG_FILTER
$chosen = { $dialog.FileName }`
}

/** A topmost owner keeps the dialog in front of the window, which belongs to another program. */
async function onWindows(kind: Kind, { title, proposal = '', filters = [] }: PathDialog) {
  // Separates `C:\docs\a.pdf` into the folder `C:\docs` and the name `a.pdf`. A bare `a.pdf` must
  // skip this, since `dirname` would give `.` as its folder.
  const hasFolder = kind !== 'folder' && /[\\/]/.test(proposal)
  // Name and patterns alternate in the filter text, such as `PDF|*.pdf|Images|*.png;*.jpg`.
  const answer = await powerShell(
    `Add-Type -AssemblyName System.Windows.Forms
${WINDOWS_DIALOGS[kind]}
$owner = New-Object Windows.Forms.Form -Property @{ TopMost = $true; ShowInTaskbar = $false }
if ($dialog.ShowDialog($owner) -eq 'OK') { $answer = & $chosen }`,
    {
      DIALOG_TITLE: title,
      DIALOG_FOLDER: kind === 'folder' ? proposal : hasFolder ? dirname(proposal) : '',
      DIALOG_FILE: hasFolder ? basename(proposal) : proposal,
      DIALOG_FILTER: filters.map((filter) => `${filter.name}|${patterns(filter, '*.*').join(';')}`).join('|'),
    },
    { asksUser: true },
  )
  // Without OK the script sets no answer, and an empty text counts as cancelled.
  return answer || undefined
}

const LINUX_KINDS: Record<Kind, string[]> = {
  save: ['--save', '--confirm-overwrite'],
  open: [],
  folder: ['--directory'],
}

/**
 * `zenity` takes folder and name together in `--filename`. Its filters separate patterns with
 * spaces, as in `Images | *.png *.jpg`.
 */
function onLinux(kind: Kind, { title, proposal, filters = [] }: PathDialog) {
  return ask('zenity', [
    '--file-selection',
    ...LINUX_KINDS[kind],
    `--title=${title}`,
    ...(proposal ? [`--filename=${proposal}`] : []),
    ...filters.map((filter) => `--file-filter=${filter.name} | ${patterns(filter, '*').join(' ')}`),
  ])
}

/**
 * `given` holds the arguments that follow the script: first the title, then the proposed name,
 * which only `save` reads.
 */
const MAC_KINDS: Record<Kind, string> = {
  save: 'choose file name with prompt (item 1 of given) default name (item 2 of given)',
  open: 'choose file with prompt (item 1 of given)',
  folder: 'choose folder with prompt (item 1 of given)',
}

function onMac(kind: Kind, { title, proposal = '' }: PathDialog) {
  // Only fixed text enters the script. Title and name stay arguments, so they need no escaping.
  const script = `on run given\nreturn POSIX path of (${MAC_KINDS[kind]})\nend run`
  return ask('osascript', ['-e', script, title, basename(proposal)])
}

/**
 * Both programs exit with 1 if the user cancels the dialog. They run in the home folder, where the dialog
 * starts if no folder is proposed.
 */
function ask(program: string, args: string[]): Promise<string | undefined> {
  return new Promise((resolve, reject) => {
    // `error.code` is the exit status if the program ran, but a text such as `ENOENT` if it could
    // not start.
    execFile(program, args, { cwd: homedir() }, (error, stdout) => {
      // Removes only the line break that the program adds, because spaces at the end can belong to
      // the path.
      if (!error) resolve(stdout.replace(/\n$/, ''))
      else if (error.code === 1) resolve(undefined)
      else
        reject(error.code === 'ENOENT' ? new Error(`لاختيار الملفات يلزم تثبيت البرنامج ${program}.`) : error)
    })
  })
}
