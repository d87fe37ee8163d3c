import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { it, mock } from 'node:test'
import { appPaths } from '../src/db/paths.ts'
import { DevWatcher } from './devWatcher.ts'
import type { DesktopWindow } from './shell/shell.ts'

it('applies a source change once, by new styles, a reload or a restart', async () => {
  const root = mkdtempSync(join(appPaths().home, 'watched-'))
  for (const folder of ['public', 'src']) mkdirSync(join(root, folder))
  const done: string[] = []
  const record = (name: string) => async () => void done.push(name)
  const window = { run: record('styles'), reload: record('reload') } as unknown as DesktopWindow
  const watcher = new DevWatcher(window, root, record('restart'), record('relaunch'))

  const realTimeout = setTimeout
  const change = async (names: string[], expected: string[]) => {
    for (const name of names) writeFileSync(join(root, name), String(Math.random()))
    // The system reports changes in real time, while the watcher's clock is mocked.
    while (done.length < expected.length) {
      await new Promise((passed) => realTimeout(passed, 10))
      mock.timers.tick(50)
    }
    assert.deepEqual(done.splice(0), expected)
  }
  mock.timers.enable({ apis: ['Date', 'setTimeout'], now: Date.now() })
  try {
    watcher.start()
    mock.timers.tick(2500)
    await change(['public/a.css', 'public/b.css'], ['styles'])
    await change(['public/a~.html', 'public/a.html'], ['reload'])
    await change(['src/b.db-wal', 'src/a.ts'], ['restart', 'reload'])
  } finally {
    watcher.stop()
    mock.timers.reset()
  }
})
