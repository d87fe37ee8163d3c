/** What somebody has changed on a form. Only that is sent: a colleague may have changed the rest meanwhile. */

/**
 * What a form writes anew of a whole document, as its page had read it. All else, such as what has been paid of it or the
 * name of an account in its lines, may change meanwhile without holding anybody up.
 */
export const written = <Row extends object, Name extends keyof Row>(
  row: Row,
  ...names: readonly Name[]
): Pick<Row, Name> => Object.fromEntries(names.map((name) => [name, row[name]])) as Pick<Row, Name>

/**
 * The changes to a record by a dialog: `drawn` is what it was opened with and `now` what it holds, both as the server
 * calls it. What the page had read of the record there goes along, so that nobody undoes a change he has not seen.
 */
export function changesTo<Values extends object>(record: object, drawn: Partial<Values>, now: Values) {
  const changes = differences(drawn, now)
  const read = Object.entries(record).filter(([name]) => name in changes)
  return { ...orUnchanged(changes), asRead: Object.fromEntries(read) }
}

/** Changes as they are sent. Where there are none, the server is told, and writes nothing. */
export const orUnchanged = <Changes extends object>(changes: Changes): Changes & { isUnchanged?: true } =>
  Object.values(changes).some((value) => value !== undefined) ? changes : { ...changes, isUnchanged: true }

/** The changes on a form that stays on its screen. What its `record` does not name had never been set. */
export function changesOn<Values extends object>(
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
