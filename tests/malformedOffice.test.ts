/** Malformed requests to the back office and to all other routes outside the tenant API. */
import { describe } from 'node:test'
import { api } from '../src/api.ts'
import { tryMalformed } from './malformed.ts'

describe('malformed requests', () => tryMalformed(api.filter(({ prefix }) => prefix !== '/api/tenant/')))
