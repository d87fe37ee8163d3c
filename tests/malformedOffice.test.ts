/** Malformed requests to the back office and to all other routes outside the tenant API. */
import { describe } from 'node:test'
import { api } from '../src/api.ts'
import { testMalformedRequests } from './malformed.ts'

describe('malformed requests', () =>
  testMalformedRequests(api.filter(({ prefix }) => prefix !== '/api/tenant/')))
