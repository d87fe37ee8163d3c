/**
 * Bundles the script and the style sheet of each page into public/js, and copies the fonts into public/fonts.
 */
import { readdirSync, readFileSync, rmSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { type BuildOptions, build, type Metafile, type Plugin } from 'esbuild'
import { retryWhileLocked } from '../src/db/files.ts'
import { packDiskPages } from './diskPages.ts'
import { writeChanged } from './writeChanged.ts'

const root = join(import.meta.dirname, '..')
const pages = join(root, 'web/pages')

/**
 * Refuses imports from src/ in pages. Imports of types are removed before this runs, so an import that
 * arrives here would put server code into the browser.
 */
const noServerCode: Plugin = {
  name: 'no-server-code',
  setup: ({ onResolve }) =>
    onResolve({ filter: /\/src\// }, ({ path }) => ({
      errors: [
        { text: `Pages take only types from ${path}: what they share with the server lives in core/.` },
      ],
    })),
}

/**
 * The workbook library compresses larger tables in a worker that it creates from a text. The content policy
 * of the pages forbids such workers, and the library would wait for ever. This makes it compress them in the
 * page.
 */
const packWithoutWorker: Plugin = {
  name: 'pack-without-worker',
  setup: ({ onLoad }) =>
    onLoad({ filter: /write-excel-file.modules.zip.zipToArrayBuffer\.js$/ }, ({ path }) => ({
      contents: `import pack from './zipToArrayBufferSync.js'
        export default async (files) => pack(files)`,
      resolveDir: dirname(path),
    })),
}

/** These entry points share code, part of which is loaded only when it is needed. */
const APPLICATION_ENTRIES = ['app.ts', 'screens.ts']

/**
 * The pages with a script and a style sheet of their own. They are named here, because an update that is unpacked over the
 * previous version leaves the files of removed pages in the folder, and they may no longer fit the rest.
 */
const PAGES = [
  'desktopLogin',
  'firstRun',
  'forgotPassword',
  'index',
  'kit',
  'register',
  'superadmin',
  'uploadInstaller',
]

/**
 * Each of these becomes a single file. Otherwise the code that all pages share would be split into many
 * small files, which each page would request one after the other.
 */
const OTHER_ENTRIES = [
  'app.css',
  'auditWords.ts',
  'eventStream.ts',
  'scriptErrors.ts',
  ...PAGES.flatMap((name) => [`${name}.css`, `${name}.ts`]),
]

export function bundles(): BuildOptions[] {
  return [APPLICATION_ENTRIES, OTHER_ENTRIES].map((entries) => ({
    ...buildOptions(),
    entryPoints: entries.map((name) => join(pages, name)),
    splitting: entries === APPLICATION_ENTRIES,
  }))
}

export function buildOptions(): BuildOptions {
  return {
    absWorkingDir: root,
    outdir: join(root, 'public/js'),
    bundle: true,
    plugins: [noServerCode, packWithoutWorker],
    // Style sheets refer to them by the paths at which the server offers them.
    external: ['/assets/*', '/fonts/*'],
    format: 'esm',
    chunkNames: 'chunks/[name]-[hash]',
    metafile: true,
    target: 'chrome131',
    charset: 'utf8',
    minify: process.env.NODE_ENV !== 'development',
    sourcemap: process.env.NODE_ENV === 'development' ? 'inline' : false,
    logLevel: 'warning',
  }
}

export function copyFonts(): void {
  const source = join(root, 'node_modules/@fontsource-variable/cairo/files')
  const target = join(root, 'public/fonts')
  for (const name of readdirSync(source).filter((file) => file.endsWith('-wght-normal.woff2')))
    writeChanged(join(target, name), readFileSync(join(source, name)))
}

function removeOldChunks(outputs: Metafile['outputs']): void {
  const folder = 'public/js/chunks'
  for (const name of readdirSync(join(root, folder)))
    if (!(`${folder}/${name}` in outputs))
      retryWhileLocked(() => rmSync(join(root, folder, name), { force: true }))
}

async function buildPages(): Promise<void> {
  copyFonts()
  const built = await Promise.all(bundles().map((options) => build({ ...options, write: false })))
  for (const { path, contents } of built.flatMap(({ outputFiles }) => outputFiles))
    writeChanged(path, contents)
  removeOldChunks(Object.assign({}, ...built.map(({ metafile }) => metafile?.outputs)))
  await packDiskPages(buildOptions())
}

if (import.meta.main) {
  await buildPages().catch((error: NodeJS.ErrnoException) => {
    if (!['EACCES', 'EPERM', 'EROFS'].includes(error.code ?? '')) throw error
    console.error(
      `After an update, the user who has unpacked it starts the program first, because you may not write here: ${error.path}`,
    )
    process.exit(1)
  })
}
