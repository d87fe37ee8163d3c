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
  it('reads what hardly changes once in a transaction, and again after it has changed', () => {
    file.exec('CREATE TABLE companies (name TEXT)')
    file.exec("INSERT INTO companies VALUES ('النيل')")
    let readings = 0
    const name = () =>
      file.steadily('name', () => {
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

  it('stores absent values as NULL and truth values as 1 and 0', () => {
    file.run('INSERT INTO notes VALUES (?, ?)', undefined, true)
    assert.equal(
      JSON.stringify(file.get('SELECT * FROM notes WHERE flag = ?', true)),
      '{"text":null,"flag":1}',
    )
  })

  it('stores whole numbers as they are written, also in text columns', () => {
    file.run('INSERT INTO notes VALUES (?, ?)', 1010, 2.5)
    assert.equal(file.get('SELECT flag FROM notes WHERE text = ?', '1010')?.flag, 2.5)
  })

  it('takes a question mark for a value only where one is meant', () => {
    const row = file.get("SELECT '?, it''s ?' AS text, ? AS value WHERE 'text' LIKE ?", 7, 'T%')
    assert.deepEqual(row, { text: "?, it's ?", value: 7 })
  })

  it('refuses a list, whose members would stand for the values after it', () => {
    const fromRequest = ['text', 7] as unknown as string
    assert.throws(
      () => file.run('INSERT INTO notes VALUES (?, ?)', fromRequest, [] as unknown as string),
      TypeError,
    )
    assert.deepEqual(texts(), [])
  })

  it('says so when another process keeps it from completing the file', () => {
    const reader = new Connection(file.path, [])
    reader.exec('BEGIN; SELECT * FROM notes;')
    file.exec('PRAGMA busy_timeout = 0')
    write('only in the log')
    assert.throws(() => file.checkpoint(), /lacks the latest changes/)
    reader.close()
    file.checkpoint()
  })

  it('sees columns that were added after a statement was first used', () => {
    write('one')
    file.get('SELECT * FROM notes')
    file.exec("ALTER TABLE notes ADD COLUMN colour TEXT DEFAULT 'blue'")
    assert.equal(file.get('SELECT * FROM notes')?.colour, 'blue')
  })
})

describe('a transaction', () => {
  it('keeps all of its writes or none, those of joined transactions included', () => {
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

  it('keeps nothing when the failure of a joined one is passed over, unless a savepoint has undone that', () => {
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
      /failed half-way/,
    )
    assert.deepEqual(texts(), [])

    file.transaction(() => {
      write('kept')
      assert.throws(() => file.savepoint(half), /stop/)
    })
    assert.deepEqual(texts(), ['kept'])
  })

  it('joins a transaction that was begun by a statement', () => {
    file.exec('BEGIN')
    file.transaction(() => write('undone'))
    file.exec('ROLLBACK')
    assert.deepEqual(texts(), [])
  })

  it('refuses work that is not done when it returns', () => {
    assert.throws(() => file.transaction(async () => write('undone')), /cannot wait/)
    assert.deepEqual(texts(), [])
  })

  it('writes nothing more once the engine has undone it', () => {
    assert.throws(
      () =>
        file.transaction(() => {
          write('undone')
          file.exec('ROLLBACK')
          write('would stand alone')
        }),
      /has undone this transaction/,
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

  it('can begin again after another process has held the file for too long', () => {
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
  it('fails alone inside a transaction', () => {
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

describe('work after a rollback', () => {
  const cases: [string, string[], () => void][] = [
    ['runs once when the transaction is undone', ['counted'], () => attempt(fail)],
    ['is not needed when it is kept', ['counted'], () => attempt(() => {})],
    [
      'runs when only its savepoint is undone',
      ['counted'],
      () =>
        file.transaction(() => {
          assert.throws(() => file.savepoint(() => attempt(fail)))
        }),
    ],
    [
      'runs when the transaction around its undone savepoint is undone too',
      ['counted'],
      () =>
        file.transaction(() => {
          assert.throws(() => file.savepoint(() => attempt(fail)))
          fail()
        }),
    ],
  ]

  /** Counts something that must be remembered whatever becomes of the act around it. */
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
        // What counts is what remains.
      }
      assert.deepEqual(texts(), expected)
    })
  }
})
