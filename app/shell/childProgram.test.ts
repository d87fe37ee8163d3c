/*
 * Starts a real program that needs 200 ms to react to a message, and checks that `stop` waits for
 * its last output and its exit.
 */
import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { it } from 'node:test'
import { appPaths } from '../../src/db/paths.ts'
import { startProgram } from './childProgram.ts'

it('lets a program finish its work and waits for its end', async () => {
  const folder = appPaths().home
  const file = join(folder, 'program.js')
  writeFileSync(
    file,
    `process.on('message', (message) => setTimeout(() => {
       console.log('the last answer')
       process.exit(message === 'shutdown' ? 0 : 1)
     }, 200))
     console.log('ready')`,
  )
  const printed: string[] = []
  const codes: (number | null)[] = []
  // The program prints only after it has set up its message handler, so the stop message cannot
  // come too early.
  const { promise: isReady, resolve: ready } = Promise.withResolvers<void>()
  const program = startProgram({
    file,
    folder,
    env: process.env,
    printed(text) {
      printed.push(text)
      ready()
    },
    failed: assert.fail,
    // Code 0 also shows which message has arrived, because any other would give 1.
    ended: (code) => codes.push(code),
  })
  await isReady
  await program.stop()
  assert.deepEqual([printed, codes], [['ready', 'the last answer'], [0]])
  // Stopping a program that has already ended must simply return.
  await program.stop()
})
