import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type BuildOptions, build, type Plugin } from 'esbuild'

const root = join(import.meta.dirname, '..')
const sources = join(root, 'web/pages/disk')

/** Styles name fonts and images as the server serves them. */
const publicFiles: Plugin = {
  name: 'public-files',
  setup: ({ onResolve }) =>
    onResolve({ filter: /^\/(assets|fonts)\// }, ({ path }) => ({ path: join(root, 'public', path) })),
}

/** The two ways in which a page asks for something that has to be packed. */
const REFERENCES =
  /<link rel="stylesheet" href="(?<style>.+?)" \/>|<script type="module" src="(?<script>.+?)"><\/script>/g

/**
 * Packs the pages that are opened from the disk because there is no server to ask: each becomes one file in public/
 * that carries its styles, scripts, fonts and signs.
 */
export async function packDiskPages(options: BuildOptions): Promise<void> {
  const signs = readFileSync(join(root, 'public/assets/icons.svg'), 'utf8')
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

  for (const name of readdirSync(sources).filter((file) => file.endsWith('.html'))) {
    const page = readFileSync(join(sources, name), 'utf8')
    const packed = await Promise.all([...page.matchAll(REFERENCES)].map(pack))
    const text = page
      .replace(REFERENCES, () => packed.shift() as string)
      .replace('</body>', () => `<div hidden>${signs}</div></body>`)
      .replaceAll('/assets/icons.svg', '')
    writeFileSync(join(root, 'public', name), text)
  }
}
