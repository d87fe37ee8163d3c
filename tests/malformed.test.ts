/** Every route for companies, also those added tomorrow, refuses what no page would send. `malformedOffice.test.ts` tries the others. */
import { describe } from 'node:test'
import { api } from '../src/api.ts'
import { tryMalformed } from './malformed.ts'

describe('malformed requests', () => tryMalformed(api.filter(({ prefix }) => prefix === '/api/tenant/')))
