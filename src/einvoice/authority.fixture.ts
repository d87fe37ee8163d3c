import { once } from 'node:events'
import { createServer, type IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { json, text } from 'node:stream/consumers'
import type { EtaDocument } from './document.ts'

export const CREDENTIALS = { client_id: 'c0ffee-client', client_secret: 'سر & = %' }

interface Kept {
  document: EtaDocument
  status: string
  steps?: { status: string; name: string }[]
}

type Reply = [status: number, body: unknown]

/** Replaces the answer to one request, or drops the connection by returning null. */
type Interference = (respond: () => Promise<Reply>) => Promise<Reply | null>

/** Processes the request, but drops the connection instead of answering. */
export const lost: Interference = async (respond) => {
  await respond()
  return null
}

export const refusing =
  (...reply: Reply): Interference =>
  async () =>
    reply

export const late =
  (until: Promise<unknown>): Interference =>
  async (carryOut) => {
    await until
    return carryOut()
  }

/** A local tax authority that stores documents. Single requests can be made to fail. */
export async function startAuthority() {
  const documents = new Map<string, Kept>()
  const troubles: { path: RegExp; trouble: Interference }[] = []
  const requests: string[] = []

  function issueToken(form: URLSearchParams): Reply {
    const { client_id, client_secret, grant_type, scope } = Object.fromEntries(form)
    const hasValidCredentials =
      client_id === CREDENTIALS.client_id && client_secret === CREDENTIALS.client_secret
    if (!hasValidCredentials || grant_type !== 'client_credentials' || scope !== 'InvoicingAPI')
      return [400, { error: 'invalid_client' }]
    return [200, { access_token: 'token-1', token_type: 'Bearer', expires_in: 3600 }]
  }

  function storeDocument(document: EtaDocument): Reply {
    const uuid = `UUID-${document.internalID}-${documents.size + 1}`
    documents.set(uuid, { document, status: 'Submitted' })
    const acceptedDocuments = [{ uuid, longId: 'LONG' }]
    return [202, { submissionId: `SUB-${documents.size}`, acceptedDocuments }]
  }

  async function respond(req: IncomingMessage): Promise<Reply> {
    const path = req.url ?? ''
    if (path === '/connect/token') return issueToken(new URLSearchParams(await text(req)))
    if (req.headers.authorization !== 'Bearer token-1') return [401, { error: 'no token' }]
    if (path === '/api/v1.0/documentsubmissions')
      return storeDocument(((await json(req)) as { documents: [EtaDocument] }).documents[0])
    const kept = documents.get(decodeURIComponent(path.split('/').at(-2) ?? ''))
    if (!kept) return [404, { error: { message: 'no such document' } }]
    if (req.method === 'PUT') {
      kept.status = 'Cancelled'
      return [200, null]
    }
    return [200, { status: kept.status, validationResults: kept.steps && { validationSteps: kept.steps } }]
  }

  const server = createServer(async (req, res) => {
    requests.push(`${req.method} ${req.url}`)
    const position = troubles.findIndex(({ path }) => path.test(req.url ?? ''))
    const [found] = position < 0 ? [] : troubles.splice(position, 1)
    const respondNormally = () => respond(req)
    const reply = found ? await found.trouble(respondNormally) : await respondNormally()
    if (!reply) return res.destroy()
    const [status, body] = reply
    res.writeHead(status, { 'Content-Type': 'application/json' }).end(JSON.stringify(body))
  }).listen(0, '127.0.0.1')
  await once(server, 'listening')
  server.unref()

  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  return {
    url,
    documents,
    requests,
    /** Environment variables with which the server finds this authority. */
    env: Object.fromEntries(
      ['PREPROD', 'PROD'].flatMap((environment) =>
        ['ID', 'API', 'PORTAL'].map((part) => [`QORVELIUM_ETA_${environment}_${part}_URL`, url]),
      ),
    ),
    /** Applies `trouble` to the next request with a matching path. */
    next(path: RegExp, trouble: Interference) {
      troubles.push({ path, trouble })
    },
  }
}
