/** Bundles the script and the style sheet of each page into public/js, and puts the fonts where pages find them. */
import { copyFileSync, mkdirSync, readdirSync, rmSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { type BuildOptions, build, type Metafile, type Plugin } from 'esbuild'
import { patiently } from '../src/db/files.ts'
import { packDiskPages } from './diskPages.ts'

const root = join(import.meta.dirname, '..')
const pages = join(root, 'web/pages')

/** Types are gone before this is asked, so whatever arrives here would carry the server into the browser. */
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
 * The writer of workbooks packs larger tables in a worker made of a text, which the content policy of the pages
 * refuses; the writer would wait for it for ever. Its other way packs them in the page.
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

/** They share the parts of the application, some of which are loaded only when they are needed. */
const APPLICATION = ['app.ts', 'screens.ts']

/**
 * Every other script becomes one file. Were they split as well, what all pages have in common would be many small files, and
 * each page would ask for one after the other.
 */
export function bundles(): BuildOptions[] {
  const names = readdirSync(pages).filter((name) => /\.(ts|css)$/.test(name) && !name.endsWith('.test.ts'))
  const others = names.filter((name) => !APPLICATION.includes(name))
  return [APPLICATION, others].map((together) => ({
    ...buildOptions(),
    entryPoints: together.map((name) => join(pages, name)),
    splitting: together === APPLICATION,
  }))
}

export function buildOptions(): BuildOptions {
  return {
    absWorkingDir: root,
    outdir: join(root, 'public/js'),
    bundle: true,
    plugins: [noServerCode, packWithoutWorker],
    // Style sheets name them as the server serves them.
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
  mkdirSync(target, { recursive: true })
  for (const name of readdirSync(source).filter((file) => file.endsWith('-wght-normal.woff2')))
    copyFileSync(join(source, name), join(target, name))
}

function removeOldChunks(outputs: Metafile['outputs']): void {
  const folder = 'public/js/chunks'
  mkdirSync(join(root, folder), { recursive: true })
  for (const name of readdirSync(join(root, folder)))
    if (!(`${folder}/${name}` in outputs)) patiently(() => rmSync(join(root, folder, name)))
}

if (import.meta.main) {
  copyFonts()
  const built = await Promise.all(bundles().map((options) => build(options)))
  removeOldChunks(Object.assign({}, ...built.map(({ metafile }) => metafile?.outputs)))
  await packDiskPages(buildOptions())
}
