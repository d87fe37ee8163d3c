import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, beforeEach, describe, it } from 'node:test'
import { Connection } from './connection.ts'

const folder = mkdtempSync(join(tmpdir(), 'qorvelium-connection-'))
let file: Connection
let count = 0

beforeEach(() => {
  file?.close()
  file = new Connection(join(folder, `${++count}.db`), ['journal_mode = WAL'])
  file.exec('CREATE TABLE notes (text TEXT, flag INTEGER)')
})
after(() => {
  file.close()
  rmSync(folder, { recursive: true, force: true })
})

const write = (text: string) => file.run('INSERT INTO notes (text) VALUES (?)', text)
const texts = () => file.all<{ text: string }>('SELECT text FROM notes').map((row) => row.text)
const fail = () => {
  throw new Error('stop')
}

describe('a connection', () => {
  it('caches reads of rarely changed tables in a transaction until one of them is written', () => {
    file.exec('CREATE TABLE companies (name TEXT)')
    file.exec("INSERT INTO companies VALUES ('النيل')")
    let readings = 0
    const name = () =>
      file.cachedInTransaction('name', () => {
        readings++
        return file.get<{ name: string }>('SELECT name FROM companies')?.name
      })
    const rename = (to: string) => file.run('UPDATE companies SET name = ?', to)
    file.transaction(() => {
      write('beside')
      assert.deepEqual([name(), name(), readings], ['النيل', 'النيل', 1])
      rename('الدلتا')
      assert.equal(name(), 'الدلتا')
      file.run('DELETE FROM main."companies"')
      assert.equal(name(), undefined)
      file.run("INSERT OR IGNORE INTO companies VALUES ('الدلتا')")
      assert.equal(name(), 'الدلتا')
      const refused = () => {
        rename('لا أحد')
        assert.equal(name(), 'لا أحد')
        fail()
      }
      assert.throws(() => file.savepoint(refused), /stop/)
      assert.equal(name(), 'الدلتا')
    })
    rename('الفيوم')
    assert.equal(name(), 'الفيوم')
  })

  it('stores undefined as NULL and booleans as 1 and 0', () => {
    file.run('INSERT INTO notes VALUES (?, ?)', undefined, true)
    assert.equal(
      JSON.stringify(file.get('SELECT * FROM notes WHERE flag = ?', true)),
      '{"text":null,"flag":1}',
    )
  })

  it('stores integers without a decimal point, also in text columns', () => {
    file.run('INSERT INTO notes VALUES (?, ?)', 1010, 2.5)
    assert.equal(file.get('SELECT flag FROM notes WHERE text = ?', '1010')?.flag, 2.5)
  })

  it('treats question marks in SQL texts as text', () => {
    const row = file.get("SELECT '?, it''s ?' AS text, ? AS value WHERE 'text' LIKE ?", 7, 'T%')
    assert.deepEqual(row, { text: "?, it's ?", value: 7 })
  })

  it('refuses an array as a value, which the driver would spread over the following parameters', () => {
    const fromRequest = ['text', 7] as unknown as string
    assert.throws(
      () => file.run('INSERT INTO notes VALUES (?, ?)', fromRequest, [] as unknown as string),
      TypeError,
    )
    assert.deepEqual(texts(), [])
  })

  it('throws on a checkpoint that another process prevents', () => {
    const reader = new Connection(file.path, [])
    reader.exec('BEGIN; SELECT * FROM notes;')
    file.exec('PRAGMA busy_timeout = 0')
    write('only in the log')
    assert.throws(() => file.checkpoint(), /lacks the latest changes/)
    reader.close()
    file.checkpoint()
  })

  it('returns columns that were added after the statement was prepared', () => {
    write('one')
    file.get('SELECT * FROM notes')
    file.exec("ALTER TABLE notes ADD COLUMN colour TEXT DEFAULT 'blue'")
    assert.equal(file.get('SELECT * FROM notes')?.colour, 'blue')
  })
})

describe('a transaction', () => {
  it('commits all writes or none, including those of inner transactions', () => {
    file.transaction(() => {
      write('kept')
      file.transaction(() => write('kept too'))
    })
    assert.throws(
      () =>
        file.transaction(() => {
          file.transaction(() => write('undone'))
          fail()
        }),
      /stop/,
    )
    assert.deepEqual(texts(), ['kept', 'kept too'])
  })

  it('is rolled back if the error of an inner transaction is caught, unless a savepoint has undone its writes', () => {
    const half = () =>
      file.transaction(() => {
        write('half')
        fail()
      })
    assert.throws(
      () =>
        file.transaction(() => {
          write('undone')
          assert.throws(half, /stop/)
        }),
      /error was caught/,
    )
    assert.deepEqual(texts(), [])

    file.transaction(() => {
      write('kept')
      assert.throws(() => file.savepoint(half), /stop/)
    })
    assert.deepEqual(texts(), ['kept'])
  })

  it('joins a transaction that was opened by a BEGIN statement', () => {
    file.exec('BEGIN')
    file.transaction(() => write('undone'))
    file.exec('ROLLBACK')
    assert.deepEqual(texts(), [])
  })

  it('refuses asynchronous work', () => {
    assert.throws(() => file.transaction(async () => write('undone')), /must be synchronous/)
    assert.deepEqual(texts(), [])
  })

  it('refuses further writes after SQLite has rolled it back', () => {
    assert.throws(
      () =>
        file.transaction(() => {
          write('undone')
          file.exec('ROLLBACK')
          write('would stand alone')
        }),
      /has rolled back this transaction/,
    )
    const insertAndRead = "INSERT INTO notes (text) VALUES ('alone too') RETURNING text"
    assert.throws(() =>
      file.transaction(() => {
        file.exec('ROLLBACK')
        file.get(insertAndRead)
      }),
    )
    assert.deepEqual(texts(), [])
    write('afterwards')
    assert.deepEqual(texts(), ['afterwards'])
  })

  it('can be started again after it failed because of a lock', () => {
    const other = new Connection(file.path, ['busy_timeout = 0'])
    file.exec('BEGIN IMMEDIATE')
    assert.throws(() => other.transaction(() => {}), { code: 'SQLITE_BUSY' })
    file.exec('COMMIT')
    other.transaction((connection) => connection.run("INSERT INTO notes (text) VALUES ('second try')"))
    other.close()
    assert.deepEqual(texts(), ['second try'])
  })
})

describe('a savepoint', () => {
  it('can fail without affecting the transaction around it', () => {
    file.transaction(() => {
      write('before')
      assert.throws(() =>
        file.savepoint(() => {
          write('undone')
          fail()
        }),
      )
      file.savepoint(() => write('after'))
    })
    assert.deepEqual(texts(), ['before', 'after'])
  })
})

describe('a callback of afterRollback', () => {
  const cases: [string, string[], () => void][] = [
    ['runs once if the transaction is rolled back', ['counted'], () => attempt(fail)],
    ['does not run if the transaction is committed', ['counted'], () => attempt(() => {})],
    [
      'runs if only its savepoint is rolled back',
      ['counted'],
      () =>
        file.transaction(() => {
          assert.throws(() => file.savepoint(() => attempt(fail)))
        }),
    ],
    [
      'runs if its savepoint and then the transaction are rolled back',
      ['counted'],
      () =>
        file.transaction(() => {
          assert.throws(() => file.savepoint(() => attempt(fail)))
          fail()
        }),
    ],
  ]

  /** Records an attempt that must be kept even if the transaction is rolled back. */
  function attempt(then: () => void): void {
    file.transaction(() => {
      const note = () => write('counted')
      note()
      file.afterRollback(note)
      then()
    })
  }

  for (const [name, expected, act] of cases) {
    it(name, () => {
      try {
        act()
      } catch {
        // Only the remaining rows matter here.
      }
      assert.deepEqual(texts(), expected)
    })
  }
})
