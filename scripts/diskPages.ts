import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { type BuildOptions, build, type Plugin } from 'esbuild'
import { writeChanged } from './writeChanged.ts'

const root = join(import.meta.dirname, '..')
const sources = join(root, 'web/pages/disk')

/** Finds the fonts and images of style sheets, which refer to them by their paths on the server. */
const publicFiles: Plugin = {
  name: 'public-files',
  setup: ({ onResolve }) =>
    onResolve({ filter: /^\/(assets|fonts)\// }, ({ path }) => ({ path: join(root, 'public', path) })),
}

const PAGES = ['lan-disconnected.html']

/** The style sheets and scripts of a page that have to be packed into it. */
const REFERENCES =
  /<link rel="stylesheet" href="(?<style>.+?)" \/>|<script type="module" src="(?<script>.+?)"><\/script>/g

/**
 * Packs the pages that are opened from the disk because no server is available. Each becomes one file in
 * public/ that contains its styles, scripts, fonts and icons.
 */
export async function packDiskPages(options: BuildOptions): Promise<void> {
  const icons = readFileSync(join(root, 'public/assets/icons.svg'), 'utf8')
  const bundle = async (file: string) => {
    const { outputFiles } = await build({
      ...options,
      entryPoints: [file],
      plugins: [...(options.plugins ?? []), publicFiles],
      external: [],
      loader: { '.woff2': 'dataurl', '.svg': 'dataurl' },
      write: false,
    })
    return outputFiles[0]?.text
  }
  const pack = async ({ groups: { style, script } = {} }: RegExpExecArray) =>
    style
      ? `<style>${await bundle(join(root, 'public', style))}</style>`
      : `<script type="module">${await bundle(join(sources, script as string))}</script>`

  for (const name of PAGES) {
    const page = readFileSync(join(sources, name), 'utf8')
    const packed = await Promise.all([...page.matchAll(REFERENCES)].map(pack))
    const text = page
      .replace(REFERENCES, () => packed.shift() as string)
      .replace('</body>', () => `<div hidden>${icons}</div></body>`)
      .replaceAll('/assets/icons.svg', '')
    writeChanged(join(root, 'public', name), text)
  }
}
