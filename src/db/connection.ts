import Database from 'better-sqlite3'
import { normalizeArabic } from '../../core/text.ts'
import { endMerging } from './merging.ts'

/** What a statement takes as a parameter; undefined is stored as NULL, true and false as 1 and 0. */
export type Value = string | number | bigint | boolean | Uint8Array | null | undefined

/** A row whose shape the caller does not name. */
export type AnyRow = Record<string, unknown>

export interface RunResult {
  changes: number
  lastInsertRowid: number | bigint
}

export interface Statement {
  get<Row = AnyRow>(...params: Value[]): Row | undefined
  all<Row = AnyRow>(...params: Value[]): Row[]
  run(...params: Value[]): RunResult
}

interface Transaction {
  /** Work to do if what is written now is undone. */
  onUndo: (() => void)[]
  /** Work of pieces that have been undone already. */
  undone: (() => void)[]
  /** What a joined transaction has failed with, until a savepoint has undone its half of the writes. */
  failure?: unknown
  /** What has been read of `STEADY` tables, by the keys of its readers. */
  steady: Map<string, unknown>
}

/** What lasts as long as a transaction, and what becomes of it at the end. */
interface Kept {
  value: unknown
  end(): void
}

/** What every piece of work asks for again and again, and hardly any changes. */
export const STEADY = [
  'accounting_periods',
  'companies',
  'company_settings',
  'fiscal_years',
  'users',
  'warehouses',
]
const CHANGES_STEADY = new RegExp(
  `\\b(INTO|UPDATE(\\s+OR\\s+\\w+)?|DELETE\\s+FROM|TABLE)\\s+(main\\.)?"?(${STEADY.join('|')})\\b`,
  'i',
)

/** Lists of ids make texts without end; beyond this many statements the memory starts afresh. */
const KEPT_STATEMENTS = 2000

/**
 * One open database file. What is known about a file (prepared statements, an open transaction, finished
 * repairs) is kept here or by this object as the key, so that closing the file forgets it.
 */
export class Connection {
  readonly path: string
  /** Ends the processes that read the file for this one. They would keep it from being completed. */
  readonly closing = new AbortController()
  readonly #file: Database.Database
  readonly #statements = new Map<string, Database.Statement>()
  /** Those of them that write into `STEADY` tables. */
  readonly #unsettling = new WeakSet<Database.Statement>()
  #transaction: Transaction | undefined
  #kept = new Map<object, Kept>()
  /** Whether the next transaction is a piece of the open one that may fail alone: see `together`. */
  #takesPieces = false

  constructor(path: string, pragmas: readonly string[]) {
    this.path = path
    this.#file = new Database(path)
    this.#file.function('folded', { deterministic: true }, normalizeArabic)
    try {
      for (const pragma of pragmas) this.#file.exec(`PRAGMA ${pragma};`)
    } catch (error) {
      this.#file.close()
      throw error
    }
  }

  /** Also true inside a transaction that was begun by a statement of its own. */
  get inTransaction(): boolean {
    return this.#file.inTransaction
  }

  get<Row = AnyRow>(sql: string, ...params: Value[]): Row | undefined {
    return this.#runnable(sql).get(...bindable(params)) as Row | undefined
  }

  all<Row = AnyRow>(sql: string, ...params: Value[]): Row[] {
    return this.#runnable(sql).all(...bindable(params)) as Row[]
  }

  run(sql: string, ...params: Value[]): RunResult {
    return this.#runnable(sql).run(...bindable(params))
  }

  /** Runs one or more statements without parameters. */
  exec(sql: string): void {
    this.#assertWhole()
    this.#transaction?.steady.clear()
    this.#file.exec(sql)
  }

  prepare(sql: string): Statement {
    this.#statement(sql)
    return {
      get: (...params) => this.get(sql, ...params),
      all: (...params) => this.all(sql, ...params),
      run: (...params) => this.run(sql, ...params),
    }
  }

  /**
   * Everything that `work` writes is kept, or nothing is. Inside another transaction it becomes part of that
   * one: an error must then reach the outermost caller, which undoes the whole, or a savepoint. Whoever catches it
   * on the way gets it at the end all the same.
   */
  transaction<T>(work: (connection: Connection) => T): T {
    if (this.#takesPieces) {
      this.#assertWhole()
      return this.savepoint(() => this.#toItsEnd(work))
    }
    if (this.inTransaction || this.#transaction) return this.#joined(work)

    this.#statement('BEGIN IMMEDIATE TRANSACTION;').run()
    const transaction: Transaction = { onUndo: [], undone: [], steady: new Map() }
    this.#transaction = transaction
    try {
      const result = this.#toItsEnd(work)
      this.#assertWhole()
      if (transaction.failure)
        throw new Error('A part of this transaction has failed half-way: only a savepoint may fail alone.', {
          cause: transaction.failure,
        })
      this.#statement('COMMIT;').run()
      transaction.onUndo = []
      return result
    } catch (error) {
      this.#rollBack()
      throw error
    } finally {
      this.#transaction = undefined
      for (const undo of [...transaction.undone, ...transaction.onUndo]) runAfterwards(undo)
    }
  }

  /**
   * Lets whatever `work` writes reach the file in one moment, without its noticing: each of its transactions may
   * still fail alone and be caught.
   */
  together<T>(work: () => T): T {
    return this.transaction(() => this.#takingPieces(true, work))
  }

  /** A piece of a transaction that may fail alone: its writes are undone, and the caller may catch the error. */
  savepoint<T>(work: (connection: Connection) => T): T {
    if (!this.inTransaction) return this.transaction(work)

    const registered = this.#transaction?.onUndo.length ?? 0
    const failure = this.#transaction?.failure
    this.exec('SAVEPOINT piece;')
    try {
      const result = this.#takingPieces(false, () => this.#finished(work))
      this.exec('RELEASE piece;')
      return result
    } catch (error) {
      if (this.inTransaction) this.exec('ROLLBACK TO piece; RELEASE piece;')
      if (this.#transaction) {
        this.#transaction.undone.push(...this.#transaction.onUndo.splice(registered))
        this.#transaction.failure = failure
      }
      throw error
    }
  }

  /**
   * Gives what `begin` has made when it was first called under this key in the open transaction. When that has done all
   * its work, `end` gets it and may still write. In `together`, each transaction has its own.
   */
  throughout<T>(key: object, begin: () => T, end: (kept: T) => void): T {
    if (!this.#transaction) throw new Error('Only a transaction has an end to wait for.')
    let kept = this.#kept.get(key)
    if (!kept) {
      const value = begin()
      kept = { value, end: () => end(value) }
      this.#kept.set(key, kept)
    }
    return kept.value as T
  }

  /**
   * Gives what `read` finds in `STEADY` tables. In a transaction it is read once, and again after something has been written
   * there. Whoever gets it shares it, and changes nothing in it.
   */
  steadily<T>(key: string, read: () => T): T {
    const known = this.#transaction?.steady
    if (!known) return read()
    if (!known.has(key)) known.set(key, read())
    return known.get(key) as T
  }

  /**
   * Does `work` once the open transaction has ended, if what was written so far has been undone. For what must
   * be remembered all the same, such as a failed attempt. Outside a transaction nothing can be undone.
   */
  afterRollback(work: () => void): void {
    this.#transaction?.onUndo.push(work)
  }

  /** Moves what the write-ahead log holds into the file itself, so that the file can be copied. */
  checkpoint(): void {
    endMerging()
    const outcome = this.get<{ busy: number }>('PRAGMA wal_checkpoint(TRUNCATE);')
    if (outcome?.busy) throw new Error('another process is using the file, which lacks the latest changes')
  }

  /** Lets the engine learn how tables are filled, by a sample of their rows, so that it finds the shortest way to an answer. */
  learnFromTables(): void {
    // All tables, not only those that this connection has read.
    this.exec('PRAGMA optimize(0x10012)')
  }

  close(): void {
    this.closing.abort()
    this.#statements.clear()
    endMerging()
    this.#file.close()
  }

  #runnable(sql: string): Database.Statement {
    const statement = this.#statement(sql)
    if (statement.readonly) return statement
    this.#assertWhole()
    if (this.#unsettling.has(statement)) this.#transaction?.steady.clear()
    return statement
  }

  #statement(sql: string): Database.Statement {
    let statement = this.#statements.get(sql)
    if (!statement) {
      if (this.#statements.size >= KEPT_STATEMENTS) this.#statements.clear()
      statement = this.#file.prepare(plannedOnce(sql))
      this.#statements.set(sql, statement)
      if (CHANGES_STEADY.test(sql)) this.#unsettling.add(statement)
    }
    return statement
  }

  #rollBack(): void {
    try {
      if (this.inTransaction) this.#statement('ROLLBACK;').run()
    } catch {
      // The caller gets the error that led here; the engine undoes the rest when the file is closed.
    }
  }

  #takingPieces<T>(takesPieces: boolean, work: () => T): T {
    const before = this.#takesPieces
    this.#takesPieces = takesPieces
    try {
      return work()
    } finally {
      this.#takesPieces = before
    }
  }

  #toItsEnd<T>(work: (connection: Connection) => T): T {
    const outer = this.#kept
    this.#kept = new Map()
    try {
      const result = this.#finished(work)
      // After a failure nothing is kept, whatever else is written.
      if (!this.#transaction?.failure) for (const { end } of this.#kept.values()) end()
      return result
    } finally {
      this.#kept = outer
    }
  }

  #joined<T>(work: (connection: Connection) => T): T {
    try {
      return this.#finished(work)
    } catch (error) {
      if (this.#transaction) this.#transaction.failure = error
      throw error
    }
  }

  /** The work must be done when it returns, since the commit follows at once. */
  #finished<T>(work: (connection: Connection) => T): T {
    const result = work(this)
    if (result instanceof Promise) {
      result.catch(() => {})
      throw new TypeError('A transaction cannot wait: its work must be done when it returns.')
    }
    return result
  }

  /**
   * On a full disk the engine itself ends a transaction. Whatever were written after that would stand alone, so
   * nothing more is written until the outermost caller has learned of it.
   */
  #assertWhole(): void {
    if (this.#transaction && !this.inTransaction)
      throw new Error('The database has undone this transaction; nothing more can be written in it.')
  }
}

/**
 * The engine looks at the values of a join or a range when it plans, and so it plans anew for each of them, which
 * takes longer than most queries. Behind a plus it lets them be. LIKE and GLOB need that look to use an index.
 */
function plannedOnce(sql: string): string {
  return sql.replace(/'[^']*'|\b(LIKE|GLOB)\s+\?|\?/gi, (found) => (found === '?' ? '+?' : found))
}

/**
 * Whole numbers are bound as such: as fractions they would stand in text columns as "1010.0". A list or record
 * is refused, since the driver would take its members for the values that follow.
 */
function bindable(params: Value[]): Value[] {
  for (let i = 0; i < params.length; i++) {
    const value = params[i]
    if (typeof value === 'string' || value === null) continue
    if (value === undefined) params[i] = null
    else if (typeof value === 'boolean') params[i] = value ? 1n : 0n
    else if (Number.isSafeInteger(value)) params[i] = BigInt(value as number)
    else if (typeof value === 'object' && !(value instanceof Uint8Array))
      throw new TypeError('A list or a record cannot be a value of a statement.')
  }
  return params
}

function runAfterwards(work: () => void): void {
  try {
    work()
  } catch (error) {
    console.warn('[Database] Work after a rollback failed:', error)
  }
}
