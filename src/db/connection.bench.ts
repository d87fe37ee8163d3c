import Database from 'better-sqlite3'
import { compare } from '../../tests/bench.ts'
import { ADMIN } from '../../tests/company.ts'
import { db } from './connections.ts'

const sql = 'SELECT * FROM users WHERE id = ?'
const bare = new Database(db.getActivePath()).prepare(sql)

compare(
  'db.get by key',
  () => db.get(sql, ADMIN),
  () => bare.get(ADMIN),
  1.3,
)
