/**
 * Loaded into a server process by `--import`: adds the SQL function `die()`, with which a trigger can kill
 * the server in the middle of a transaction.
 */
import Database from 'better-sqlite3'

const { prepare } = Database.prototype
const prepared = new WeakSet<Database.Database>()

Database.prototype.prepare = function (this: Database.Database, sql: string) {
  if (!prepared.has(this)) {
    prepared.add(this)
    this.pragma('trusted_schema = ON')
    this.function('die', () => process.kill(process.pid, 'SIGKILL'))
  }
  return prepare.call(this, sql)
} as typeof prepare
