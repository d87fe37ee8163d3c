/*
 * Tests the callers of PowerShell on other systems, with small shell scripts in place of the
 * `powershell` command. The answering scripts add a line to a file on each run, so the test can
 * count the processes that were started. The command is replaced between the steps, so their order
 * matters.
 */
import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { it } from 'node:test'
import { appPaths } from '../../src/db/paths.ts'
import { notOnWindows, simulateWindows } from '../../tests/platform.ts'
import { Installation } from '../services/installation.ts'
import { RememberedIdentity } from '../services/rememberedIdentity.ts'
import { knownFolders } from './folders.ts'
import { powerShell } from './powerShell.ts'

/** Answers only after the end of its input, as the real PowerShell does. */
const ANSWER = (text: string) => `cat > /dev/null; echo run >> "$RUNS"; printf %s ${text} | base64 -w 0`

it(
  'asks Windows once to protect both texts of an identity, and for the documents folder',
  notOnWindows,
  async (test) => {
    const command = simulateWindows(test)
    const { home } = appPaths()
    process.env.RUNS = join(home, 'runs')
    // Two runs leave `run` twice, each with a line break. Splitting gives three parts, hence the
    // subtraction. The file exists only after the first run.
    const runs = () => readFileSync(process.env.RUNS as string, 'utf8').split('\n').length - 1
    // This protection returns texts unchanged.
    command('powershell', ANSWER('"$TEXTS"'))
    // Imported here so that the module loads after `simulateWindows` has been called.
    const { textProtection } = await import('./protection.ts')
    const program = { programFile: import.meta.filename, isInstalled: true }
    const identity = new RememberedIdentity(home, new Installation(home, program), textProtection)
    const person = { companyEmail: 'info@nile.example', username: 'سلمى', rememberMe: true }
    await identity.save(person)
    assert.match(readFileSync(join(home, 'remembered-identity.json'), 'utf8'), /"userCipher": "dpapi:/)
    // Both texts went through one process. The count is a running total, so reading them back
    // raises it to 2.
    assert.equal(runs(), 1)
    assert.deepEqual(await identity.read(), person)
    assert.equal(runs(), 2)

    command('powershell', ANSWER("'C:\\OneDrive\\المستندات'"))
    // The Arabic name shows that letters beyond ASCII survive the way through base64.
    assert.equal(await knownFolders().documents(), 'C:\\OneDrive\\المستندات')
    // Of the two error lines, only the first may become the message. The script passed in can be
    // empty, because this command ignores it.
    command('powershell', 'echo "تعذر الوصول" >&2; echo "At line:1" >&2; exit 1')
    await assert.rejects(powerShell(''), { message: 'تعذر الوصول' })
  },
)
