/** The same as in `malformed.test.ts` for the back office, and for all else that is no matter of one company. */
import { describe } from 'node:test'
import { api } from '../src/api.ts'
import { tryMalformed } from './malformed.ts'

describe('malformed requests', () => tryMalformed(api.filter(({ prefix }) => prefix !== '/api/tenant/')))
