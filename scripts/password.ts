/** Prints a link with which a user can choose a new password. It is the only way for a company's only administrator. */
// Makes a safety copy before migrations change the data.
import '../src/backup/safetyCopy.ts'
import { resetLinksFor } from '../src/access/passwordReset.ts'
import { initDatabase } from '../src/db/bootstrap.ts'
import { listIds } from '../src/db/clean.ts'
import { DEFAULT_DB_PATH, db } from '../src/db/connections.ts'
import { isOpenElsewhere } from '../src/db/otherPrograms.ts'

// The program may have been started with another data folder than this console knows. It accepts links from its own
// database too, which lists the users of all folders.
const isRunning = [db.getActivePath(), DEFAULT_DB_PATH].some((file) => {
  const isOpen = isOpenElsewhere(file)
  if (isOpen) db.switchPath(file)
  return isOpen
})
initDatabase()
const name = process.argv.slice(2).join(' ')
const links = resetLinksFor(name)
if (links.length > 0)
  console.log(
    `Open the link within 15 minutes, while the program is running. If its address is another one, replace that part of the link.\n${links.join('\n')}`,
  )
else {
  if (name) console.log(`There is no user "${name}".`)
  console.log(`Name a user, by his user name, mail address or id: npm run password -- NAME\n${listIds()}`)
}
if (!isRunning) console.log(`No program is running with ${db.getActivePath()}.`)
if (!isRunning || links.length === 0)
  console.log(
    'If yours uses other data, set QORVELIUM_DATA_DIR and QORVELIUM_HOME here as for the program, and repeat this.',
  )
