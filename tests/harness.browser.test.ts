import { existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { it } from 'node:test'
import { appPaths } from '../src/db/paths.ts'
import { findChromium } from './chromium.ts'
import { openPage } from './harness.ts'
import { notOnWindows } from './platform.ts'
import { waitForValue } from './waiting.ts'

it('starts the browser again if it crashes on launch', notOnWindows, async () => {
  const start = join(appPaths().home, 'start')
  const crashed = join(appPaths().home, 'crashed')
  const script = `#!/bin/sh
if [ ! -e "${crashed}" ]; then touch "${crashed}"; kill -SEGV $$; fi
exec "${findChromium().executablePath}" "$@"
`
  writeFileSync(start, script, { mode: 0o755 })
  process.env.QORVELIUM_CHROMIUM = start
  const page = await openPage('data:text/html,<p>ready</p>')
  await waitForValue(async () => [await page.innerText('p'), existsSync(crashed)], ['ready', true])
})
