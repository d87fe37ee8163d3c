/**
 * Bundles the server into one file for tests, which start it more than a hundred times. Loading its 700 modules one by one takes
 * half of the time of a start.
 */
import { readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { build, type Plugin } from 'esbuild'

/** Modules find files beside them through `import.meta`, which in a bundle would be the place of the bundle. */
const keepPlaces: Plugin = {
  name: 'keep-places',
  setup: ({ onLoad }) =>
    onLoad({ filter: /[\\/]src[\\/].+\.ts$/ }, ({ path }) => ({
      loader: 'ts',
      contents: readFileSync(path, 'utf8')
        .replaceAll('import.meta.dirname', () => JSON.stringify(dirname(path)))
        .replaceAll('import.meta.url', () => JSON.stringify(pathToFileURL(path))),
    })),
}

await build({
  absWorkingDir: join(import.meta.dirname, '..'),
  entryPoints: ['src/server.ts'],
  outfile: process.env.QORVELIUM_TEST_SERVER,
  bundle: true,
  packages: 'external',
  plugins: [keepPlaces],
  platform: 'node',
  format: 'esm',
  target: 'esnext',
  charset: 'utf8',
  logLevel: 'warning',
})
