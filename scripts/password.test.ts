import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { cpSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { it } from 'node:test'
import { sha256 } from '../src/access/passwords.ts'
import { centralDb, db } from '../src/db/connections.ts'
import { appPaths } from '../src/db/paths.ts'
import { ADMIN, startServer } from '../tests/harness.ts'

it('stores the link where a server finds it that uses another data folder than the console', async () => {
  const { home, configFile } = appPaths()
  const [known, used] = ['known', 'used'].map((name) => join(home, name)) as [string, string]
  db.checkpointWal()
  for (const folder of [known, used]) {
    mkdirSync(folder)
    cpSync(db.getActivePath(), join(folder, 'qorvelium.db'))
  }
  db.close()
  writeFileSync(configFile, JSON.stringify({ isConfigured: true, dataPath: known }))
  const print = (name = ADMIN) => String(spawnSync(process.execPath, ['scripts/password.ts', name]).stdout)
  assert.match(print(), /No program is running with .*known/)

  await startServer({ QORVELIUM_DATA_DIR: used })
  const output = print()
  assert.doesNotMatch(output, /No program is running|QORVELIUM_DATA_DIR/)
  assert.match(print('nobody'), /no user "nobody"[\s\S]*QORVELIUM_DATA_DIR/)
  const [, token = ''] = /token=(\w+)/.exec(output) ?? []
  assert.ok(centralDb.get('SELECT 1 FROM password_resets WHERE token = ?', sha256(token)))
})
