/** Malformed requests to the tenant API. `malformedOffice.test.ts` tries all other routes. */
import { describe } from 'node:test'
import { api } from '../src/api.ts'
import { testMalformedRequests } from './malformed.ts'

describe('malformed requests', () =>
  testMalformedRequests(api.filter(({ prefix }) => prefix === '/api/tenant/')))
