/** How soon the first rows of a long list are there, and how long others wait meanwhile. */
import { once } from 'node:events'
import { Worker } from 'node:worker_threads'
import { report } from './bench.ts'
import { ADMIN, startServer, tokenOf } from './harness.ts'

const ROUNDS = 5

/** What a page sends with a list, and a caller who knows nothing of parts. */
const AS_PAGE = { 'X-List-Version': 'none' }
const AS_PROGRAM = {}

/** Reads elsewhere, since whoever is busy with a long answer cannot say when another one has come. */
const READER = `
  const { parentPort, workerData } = require('node:worker_threads')
  parentPort.on('message', async ([path, headers]) => {
    const start = performance.now()
    const answer = await fetch(workerData.url + path, { headers: { ...workerData.headers, ...headers } })
    for await (const _ of answer.body) {}
    parentPort.postMessage(answer.ok ? performance.now() - start : answer.status + ' for ' + path)
  })`

/** Opens each list several times, and reads it as a whole, while somebody else asks again and again for nothing much. */
export async function reportOpenings(...lists: string[]): Promise<void> {
  const server = await startServer()
  const headers = { Authorization: `Bearer ${tokenOf(ADMIN)}` }
  const reader = new Worker(READER, { eval: true, workerData: { url: `${server.url}/api/tenant/`, headers } })
  const read = async (path: string, headers: object): Promise<number> => {
    reader.postMessage([path, headers])
    const [time] = await once(reader, 'message')
    if (typeof time === 'string') throw new Error(time)
    return time
  }
  const longestWait = async (work: Promise<unknown>): Promise<number> => {
    let isDone = false
    const ending = work.finally(() => {
      isDone = true
    })
    let longest = 0
    while (!isDone) {
      const start = performance.now()
      await (await fetch(`${server.url}/api/health`)).text()
      longest = Math.max(longest, performance.now() - start)
    }
    await ending
    return longest
  }

  await longestWait(read(`${lists[0]}?limit=1`, AS_PROGRAM))
  for (const list of lists) {
    const [first, beside, besideAll]: number[][] = [[], [], []]
    for (let i = 0; i < ROUNDS; i++) {
      const opening = read(list, AS_PAGE)
      beside?.push(await longestWait(opening))
      first?.push(await opening)
      besideAll?.push(await longestWait(read(list, AS_PROGRAM)))
    }
    report(`${list}: the first rows`, first ?? [], 500)
    report(`${list}: /api/health beside them`, beside ?? [], 50)
    report(`${list}: /api/health beside the whole list`, besideAll ?? [], 50)
  }
  await reader.terminate()
  await server.stop()
}
