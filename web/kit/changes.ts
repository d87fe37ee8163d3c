/**
 * Computes what a user has changed on a form. Only changes are sent, because a colleague may have edited the
 * other fields meanwhile.
 */

/**
 * Picks the fields of a document that its form writes, to be sent as `asRead`. The server compares only these
 * with the current state, so a payment made meanwhile, for example, does not block saving.
 */
export const pickFields = <Row extends object, Name extends keyof Row>(
  row: Row,
  ...names: readonly Name[]
): Pick<Row, Name> => Object.fromEntries(names.map((name) => [name, row[name]])) as Pick<Row, Name>

/**
 * The changes that a dialog makes to a record. `drawn` holds the fields as the dialog opened, `now` their
 * current values, both under the server's names. `asRead` tells the server what the page had read, so that it
 * refuses to overwrite a change that the user has not seen.
 */
export function changesTo<Values extends object>(record: object, drawn: Partial<Values>, now: Values) {
  const changes = differences(drawn, now)
  const read = Object.entries(record).filter(([name]) => name in changes)
  return { ...markIfUnchanged(changes), asRead: Object.fromEntries(read) }
}

/** Adds `isUnchanged` if there are no changes. The server then writes nothing. */
export const markIfUnchanged = <Changes extends object>(
  changes: Changes,
): Changes & { isUnchanged?: true } =>
  Object.values(changes).some((value) => value !== undefined) ? changes : { ...changes, isUnchanged: true }

/** The changes on a form that stays on its screen. Fields missing in `record` count as never set. */
export function changesOnForm<Values extends object>(
  record: object,
  form: HTMLFormElement,
  read: (form: HTMLFormElement) => Values,
) {
  const drawn = form.cloneNode(true) as HTMLFormElement
  drawn.reset()
  const now = read(form)
  const unset = Object.fromEntries(Object.keys(now).map((name) => [name, null]))
  return changesTo<Values>({ ...unset, ...record }, read(drawn), now)
}

function differences<Values extends object>(before: Partial<Values>, now: Values): Partial<Values> {
  const known = new Map(Object.entries(before).map(([name, value]) => [name, JSON.stringify(value)]))
  const changed = Object.entries(now).filter(([name, value]) => JSON.stringify(value) !== known.get(name))
  return Object.fromEntries(changed) as Partial<Values>
}
