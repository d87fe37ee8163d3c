/**
 * Run by `integrity.ts` in a child process: checks the database named on the command line
 * and prints the result.
 */
import Database from 'better-sqlite3'

const file = new Database(process.argv[2], { readonly: true, fileMustExist: true })
console.log(file.pragma('integrity_check(1)', { simple: true }))
