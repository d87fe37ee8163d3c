/** Loaded into a server before it starts: a trigger can then end it in the midst of its work, by `SELECT die()`. */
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
