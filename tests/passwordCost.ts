/**
 * Loaded into every process of the tests by `--import`. Derives the keys of passwords at the lowest cost, because the
 * real cost, which slows down attackers, would take a tenth of the time of all tests.
 */
import crypto, { type ScryptOptions } from 'node:crypto'
import { syncBuiltinESMExports } from 'node:module'

type Arguments = [password: string, salt: string, keyBytes: number, cost: ScryptOptions, ...rest: never[]]

const real = { scrypt: crypto.scrypt, scryptSync: crypto.scryptSync }

/** Keys of passwords have 64 bytes. Others belong to files, some of which were made by earlier versions. */
const atLowestCost =
  (derive: (...given: Arguments) => unknown) =>
  (...[password, salt, keyBytes, cost, ...rest]: Arguments) =>
    derive(password, salt, keyBytes, keyBytes === 64 ? { N: 2, r: 1, p: 1 } : cost, ...rest)

function replaceDerivation(functions: object): void {
  Object.assign(crypto, functions)
  syncBuiltinESMExports()
}

replaceDerivation({ scrypt: atLowestCost(real.scrypt), scryptSync: atLowestCost(real.scryptSync) })

/** For tests of the derivation itself. */
export const useRealPasswordCost = (): void => replaceDerivation(real)
