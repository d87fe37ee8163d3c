/** One open database file. `connections.ts` decides which files are open. */
import Database from 'better-sqlite3'
import { normalizeArabic } from '../../core/text.ts'
import { checkpointCount, stopCheckpoints } from './backgroundCheckpoints.ts'
import { setAsideForeignLog } from './foreignLog.ts'

/** Values that can be bound to a statement. `undefined` is stored as NULL, booleans as 1 and 0. */
export type SqlValue = string | number | bigint | boolean | Uint8Array | null | undefined

/** A row of unknown shape. */
export type AnyRow = Record<string, unknown>

export interface RunResult {
  changes: number
  lastInsertRowid: number | bigint
}

export interface Statement {
  get<Row = AnyRow>(...params: SqlValue[]): Row | undefined
  all<Row = AnyRow>(...params: SqlValue[]): Row[]
  run(...params: SqlValue[]): RunResult
}

interface Transaction {
  /** Callbacks to run if the open transaction is rolled back. */
  onRollback: (() => void)[]
  /** Callbacks of savepoints that have already been rolled back. They run when the transaction ends. */
  rolledBack: (() => void)[]
  /**
   * The error of a joined inner transaction. It forces a rollback, unless a savepoint
   * has undone those writes.
   */
  failure?: unknown
  /** Cached reads of the tables in `CACHED_TABLES`, by the key that the reader passed. */
  cachedReads: Map<string, unknown>
}

/** A value kept until the end of a transaction, with the callback that runs before the commit. */
interface TransactionValue {
  value: unknown
  end(): void
}

/** Tables that almost every request reads and few write, so reads of them are cached in a transaction. */
export const CACHED_TABLES = [
  'accounting_periods',
  'companies',
  'company_settings',
  'fiscal_years',
  'users',
  'warehouses',
]
const WRITES_CACHED_TABLE = new RegExp(
  `\\b(INTO|UPDATE(\\s+OR\\s+\\w+)?|DELETE\\s+FROM|TABLE)\\s+(main\\.)?"?(${CACHED_TABLES.join('|')})\\b`,
  'i',
)

/**
 * Statements with inlined values never repeat, so the statement cache is emptied when it reaches this size.
 */
const MAX_CACHED_STATEMENTS = 2000

/**
 * Everything that is remembered about a file (prepared statements, the open transaction, caches) is held here or in a
 * WeakMap with this object as its key, so that closing the file discards it.
 */
export class Connection {
  readonly path: string
  /**
   * Aborted on close. Child processes that read this file listen to it, because an open reader
   * blocks the final checkpoint.
   */
  readonly closing = new AbortController()
  readonly #file: Database.Database
  readonly #statements = new Map<string, Database.Statement>()
  /** Cached statements that write to a table in `CACHED_TABLES`. Running one clears the cached reads. */
  readonly #writingStatements = new WeakSet<Database.Statement>()
  #transaction: Transaction | undefined
  #transactionValues = new Map<object, TransactionValue>()
  /** Whether `transaction` opens a savepoint instead of joining the open transaction. */
  #nestsAsSavepoints = false
  /** The `checkpointCount` for which the log has its number. */
  #numberedFor = -1

  constructor(path: string, pragmas: readonly string[]) {
    this.path = path
    setAsideForeignLog(path)
    this.#file = new Database(path)
    this.#file.function('folded', { deterministic: true }, normalizeArabic)
    try {
      for (const pragma of pragmas) this.#file.exec(`PRAGMA ${pragma};`)
    } catch (error) {
      this.#file.close()
      throw error
    }
  }

  /** Also true if the transaction was opened by a plain BEGIN statement. */
  get inTransaction(): boolean {
    return this.#file.inTransaction
  }

  get<Row = AnyRow>(sql: string, ...params: SqlValue[]): Row | undefined {
    return this.#prepareToRun(sql).get(...toBindable(params)) as Row | undefined
  }

  all<Row = AnyRow>(sql: string, ...params: SqlValue[]): Row[] {
    return this.#prepareToRun(sql).all(...toBindable(params)) as Row[]
  }

  run(sql: string, ...params: SqlValue[]): RunResult {
    if (!this.inTransaction) this.#numberNewLog()
    return this.#prepareToRun(sql).run(...toBindable(params))
  }

  /** Runs one or more statements without parameters. */
  exec(sql: string): void {
    this.#assertNotRolledBack()
    this.#transaction?.cachedReads.clear()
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
   * Commits everything that `work` writes, or nothing. Inside another transaction, `work` becomes part
   * of that one: if it fails, its error must reach the outermost caller, which rolls back everything,
   * or an enclosing `savepoint`. If a caller in between catches the error, the outermost transaction
   * still fails at its end.
   */
  transaction<T>(work: (connection: Connection) => T): T {
    if (this.#nestsAsSavepoints) {
      this.#assertNotRolledBack()
      return this.savepoint(() => this.#runAndEndValues(work))
    }
    if (this.inTransaction || this.#transaction) return this.#joinOuter(work)

    this.#statement('BEGIN IMMEDIATE TRANSACTION;').run()
    this.#numberNewLog()
    const transaction: Transaction = { onRollback: [], rolledBack: [], cachedReads: new Map() }
    this.#transaction = transaction
    try {
      const result = this.#runAndEndValues(work)
      this.#assertNotRolledBack()
      if (transaction.failure)
        throw new Error('An inner transaction failed and its error was caught. Only savepoints may fail.', {
          cause: transaction.failure,
        })
      this.#statement('COMMIT;').run()
      transaction.onRollback = []
      return result
    } catch (error) {
      this.#rollBack()
      throw error
    } finally {
      this.#transaction = undefined
      for (const undo of [...transaction.rolledBack, ...transaction.onRollback]) runAfterRollback(undo)
    }
  }

  /**
   * Runs `work` in one transaction, in which each call of `transaction` becomes a savepoint. So its
   * transactions can fail and be caught one by one, and what remains is committed at once.
   */
  commitTogether<T>(work: () => T): T {
    return this.transaction(() => this.#withNesting(true, work))
  }

  /**
   * Runs `work` so that it can fail alone: an error undoes only its own writes, and the caller may catch it.
   */
  savepoint<T>(work: (connection: Connection) => T): T {
    if (!this.inTransaction) return this.transaction(work)

    const registered = this.#transaction?.onRollback.length ?? 0
    const failure = this.#transaction?.failure
    this.exec('SAVEPOINT piece;')
    try {
      const result = this.#withNesting(false, () => this.#runSynchronously(work))
      this.exec('RELEASE piece;')
      return result
    } catch (error) {
      if (this.inTransaction) this.exec('ROLLBACK TO piece; RELEASE piece;')
      if (this.#transaction) {
        this.#transaction.rolledBack.push(...this.#transaction.onRollback.splice(registered))
        this.#transaction.failure = failure
      }
      throw error
    }
  }

  /**
   * Returns the value that `begin` creates on the first call with this key in the open transaction. When the
   * transaction's work is done, `end` receives the value and may still write before the commit. A transaction
   * that runs as a savepoint of another one has its own value.
   */
  perTransaction<T>(key: object, begin: () => T, end: (kept: T) => void): T {
    if (!this.#transaction) throw new Error('This needs an open transaction, at whose end it writes.')
    let kept = this.#transactionValues.get(key)
    if (!kept) {
      const value = begin()
      kept = { value, end: () => end(value) }
      this.#transactionValues.set(key, kept)
    }
    return kept.value as T
  }

  /**
   * Returns the result of `read`, which may only query the schema and the tables in `CACHED_TABLES`. In a transaction
   * the result is cached until one of these tables is written. Callers share the result and must not modify it.
   */
  cachedInTransaction<T>(key: string, read: () => T): T {
    const known = this.#transaction?.cachedReads
    if (!known) return read()
    if (!known.has(key)) known.set(key, read())
    return known.get(key) as T
  }

  /**
   * Runs `work` after the open transaction has ended, if the writes made so far were rolled back. Use
   * it for what must be recorded despite the rollback, such as a failed sign-in. Outside a
   * transaction it does nothing.
   */
  afterRollback(work: () => void): void {
    this.#transaction?.onRollback.push(work)
  }

  /**
   * Moves the content of the write-ahead log into the database file, so that a copy of the file is complete.
   */
  checkpoint(): void {
    stopCheckpoints()
    const [outcome] = this.#file.pragma('wal_checkpoint(TRUNCATE)') as { busy: number }[]
    this.#numberedFor = -1
    if (outcome?.busy) throw new Error('another process is using the file, which lacks the latest changes')
  }

  /** Increases the number by which `foreignLog.ts` recognizes the log of another file. */
  numberLog(): void {
    const increase = this.#file.transaction(() => {
      const number = this.#file.pragma('user_version', { simple: true }) as number
      this.#file.exec(`PRAGMA user_version = ${number + 1}`)
    })
    // The lock comes before the reading. Otherwise another process could increase the number in between, and it would fall.
    increase.immediate()
    this.#numberedFor = checkpointCount()
  }

  /** At most once in a transaction: the log would otherwise seem to continue a later state of the database. */
  #numberNewLog(): void {
    if (this.#numberedFor !== checkpointCount()) this.numberLog()
  }

  /** Updates the statistics of the query planner from a sample of each table's rows. */
  analyzeTables(): void {
    // 0x10000 includes tables that this connection has not queried yet.
    this.exec('PRAGMA optimize(0x10012)')
  }

  close(): void {
    this.closing.abort()
    this.#statements.clear()
    stopCheckpoints()
    this.#file.close()
  }

  #prepareToRun(sql: string): Database.Statement {
    const statement = this.#statement(sql)
    if (statement.readonly) return statement
    this.#assertNotRolledBack()
    if (this.#writingStatements.has(statement)) this.#transaction?.cachedReads.clear()
    return statement
  }

  #statement(sql: string): Database.Statement {
    let statement = this.#statements.get(sql)
    if (!statement) {
      if (this.#statements.size >= MAX_CACHED_STATEMENTS) this.#statements.clear()
      statement = this.#file.prepare(withStablePlan(sql))
      this.#statements.set(sql, statement)
      if (WRITES_CACHED_TABLE.test(sql)) this.#writingStatements.add(statement)
    }
    return statement
  }

  #rollBack(): void {
    this.#numberedFor = -1
    try {
      if (this.inTransaction) this.#statement('ROLLBACK;').run()
    } catch {
      // The caller gets the error that caused the rollback. SQLite undoes the rest when the file is closed.
    }
  }

  #withNesting<T>(nestsAsSavepoints: boolean, work: () => T): T {
    const before = this.#nestsAsSavepoints
    this.#nestsAsSavepoints = nestsAsSavepoints
    try {
      return work()
    } finally {
      this.#nestsAsSavepoints = before
    }
  }

  #runAndEndValues<T>(work: (connection: Connection) => T): T {
    const outer = this.#transactionValues
    this.#transactionValues = new Map()
    try {
      const result = this.#runSynchronously(work)
      // After a failure the transaction is rolled back, so the `end` callbacks have nothing to write.
      if (!this.#transaction?.failure) for (const { end } of this.#transactionValues.values()) end()
      return result
    } finally {
      this.#transactionValues = outer
    }
  }

  #joinOuter<T>(work: (connection: Connection) => T): T {
    try {
      return this.#runSynchronously(work)
    } catch (error) {
      if (this.#transaction) this.#transaction.failure = error
      throw error
    }
  }

  /** Refuses asynchronous work, because the commit follows as soon as `work` returns. */
  #runSynchronously<T>(work: (connection: Connection) => T): T {
    const result = work(this)
    if (result instanceof Promise) {
      result.catch(() => {})
      throw new TypeError('The work of a transaction must be synchronous.')
    }
    return result
  }

  /**
   * SQLite itself rolls back a transaction when the disk is full. Later statements would then be committed
   * one by one, so everything is refused until the outermost caller has received the error.
   */
  #assertNotRolledBack(): void {
    if (this.#transaction && !this.inTransaction)
      throw new Error('The database has rolled back this transaction; nothing more can be written in it.')
  }
}

/**
 * Puts a plus sign before each parameter. Without it, SQLite plans a statement again for each new value of a
 * join or range condition, which takes longer than most queries. LIKE and GLOB keep their plain parameter,
 * because they can only use an index if SQLite sees the value.
 */
function withStablePlan(sql: string): string {
  return sql.replace(/'[^']*'|\b(LIKE|GLOB)\s+\?|\?/gi, (found) => (found === '?' ? '+?' : found))
}

/**
 * Converts values to what the driver accepts. Integers are bound as BigInt, because as floats a text column
 * would store them as "1010.0". Arrays and objects are refused, because the driver would spread them over the
 * parameters that follow.
 */
function toBindable(params: SqlValue[]): SqlValue[] {
  for (let i = 0; i < params.length; i++) {
    const value = params[i]
    if (typeof value === 'string' || value === null) continue
    if (value === undefined) params[i] = null
    else if (typeof value === 'boolean') params[i] = value ? 1n : 0n
    else if (Number.isSafeInteger(value)) params[i] = BigInt(value as number)
    else if (typeof value === 'object' && !(value instanceof Uint8Array))
      throw new TypeError('An array or object cannot be bound to a statement.')
  }
  return params
}

function runAfterRollback(work: () => void): void {
  try {
    work()
  } catch (error) {
    console.warn('[Database] Work after a rollback failed:', error)
  }
}
