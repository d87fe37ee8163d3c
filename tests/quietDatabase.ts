/** Hides what the program logs when it creates or updates a database. That would bury the results of the tests. */
const { log } = console

console.log = (...texts: unknown[]) => {
  if (!/^\[(Migrations|Database)\]/.test(String(texts[0]))) log(...texts)
}
