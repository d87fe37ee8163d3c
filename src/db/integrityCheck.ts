/** Reads a whole database for `integrity.ts`, in a process of its own, and prints what it has found. */
import Database from 'better-sqlite3'

const file = new Database(process.argv[2], { readonly: true, fileMustExist: true })
console.log(file.pragma('integrity_check(1)', { simple: true }))
