/** Prints a link with which a user can choose a new password, because nobody else can help the only administrator. */
// Makes a safety copy before migrations change the data.
import '../src/backup/safetyCopy.ts'
import { resetLinksFor } from '../src/access/passwordReset.ts'
import { initDatabase } from '../src/db/bootstrap.ts'
import { listIds } from '../src/db/clean.ts'

initDatabase()
const links = resetLinksFor(process.argv[2] ?? '')
if (links.length > 0)
  console.log(`Open the link within 15 minutes, while the program is running.\n${links.join('\n')}`)
else console.log(`Name a user, by his user name or id: npm run password -- NAME\n${listIds()}`)
