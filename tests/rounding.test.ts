/**
 * Companies count in pounds, in dinars of a thousand fils, or in whole yen. Whoever rounds says to how many decimals: money
 * to those of its company, all else to its own.
 */
import assert from 'node:assert/strict'
import { globSync, readFileSync } from 'node:fs'
import { it } from 'node:test'

/** What has nothing to do with money: the machinery below the business, and days and hours of staff. */
const NO_MONEY =
  /^src\/(access|audit|backoffice|backup|db|http|platform|setup|hr\/(attendance|leave|shifts))\//

const sources = (pattern: string): string[] =>
  globSync(pattern)
    .map((file) => file.replaceAll('\\', '/'))
    .filter((file) => !/\.(test|bench|fixture)\.ts$/.test(file))

/** A source without its comments, which stand on lines of their own. */
const codeOf = (file: string): string => readFileSync(file, 'utf8').replace(/^[ \t]*(\/\/|\/?\*).*$/gm, '')

/** What stands between a bracket, which has been opened before `start`, and its end, parted by commas. */
function partsFrom(code: string, start: number): string[] {
  const parts = ['']
  let quote = ''
  let depth = 0
  for (let at = start; at < code.length; at++) {
    const letter = code[at] as string
    if (quote) {
      if (letter === '\\') at++
      else if (letter === quote) quote = ''
    } else if (`'"\``.includes(letter)) quote = letter
    else if ('([{'.includes(letter)) depth++
    else if (')]}'.includes(letter) && depth-- === 0) break
    if (letter === ',' && !quote && depth === 0) parts.push('')
    else parts[parts.length - 1] += letter
  }
  return parts.map((part) => part.trim())
}

interface Call {
  name: string
  parts: string[]
  line: number
}

const callsIn = (code: string): Call[] =>
  [...code.matchAll(/(?<![\w.$]|function )(\w+)(?:<[^<>()]*>)?\(/g)].map(
    ({ 0: text, 1: name = '', index }) => ({
      name,
      parts: partsFrom(code, index + text.length),
      line: code.slice(0, index).split('\n').length,
    }),
  )

/** What a source offers to others, each with its name and what it takes. */
const offeredBy = (file: string) => {
  const code = codeOf(file)
  return [...code.matchAll(/^export (?:function|const) (\w+)(?: = )?(?:<[^()]*>)?\(/gm)].map((found) => {
    const end = code.indexOf('\nexport ', found.index + 1)
    const takes = partsFrom(code, found.index + found[0].length)
    return { name: found[1] as string, takes, body: code.slice(found.index, end < 0 ? undefined : end) }
  })
}

/** The rules that pages and server share. */
const shared = sources('core/**/*.ts').flatMap(offeredBy)

/** Where those that round to two decimals unless they are told otherwise are told it. */
const TOLD_AT = new Map(
  shared
    .map(({ name, takes }) => [name, takes.findIndex((part) => part.startsWith('decimals = 2'))] as const)
    .filter(([name, place]) => place >= 0 && !name.startsWith('is')),
)

/** Whether a call leaves it to chance. A bare 2 is nobody's number: that of percentages has a name. */
const isUntold = ({ name, parts }: Call): boolean => {
  const place = TOLD_AT.get(name)
  return place !== undefined && /^(2|undefined)?$/.test(parts[place] ?? '')
}

/** Those that cannot be told, and round to two decimals whatever they reckon. */
const DEAF = new Set(
  shared
    .filter(({ name, body }) => !TOLD_AT.has(name) && callsIn(body).some(isUntold))
    .map(({ name }) => name),
)

/** Where those that write an amount for readers can be told how many decimals it has. */
const WRITTEN_AT = new Map(
  [...shared, ...sources('web/{engines,frame}/**/*.ts').flatMap(offeredBy)]
    .map(({ name, takes }) => [name, takes.findIndex((part) => /^(decimals|places)\b/.test(part))] as const)
    .filter(([name, place]) => place >= 0 && !TOLD_AT.has(name)),
)

/** Whether a call shows so many decimals, whatever the company has. */
const isFixed = ({ name, parts }: Call): boolean => /^\d+$/.test(parts[WRITTEN_AT.get(name) ?? -1] ?? '')
const FIXED = /\.toFixed\(\d*\)|FractionDigits: \d/g

/** The same in other words: choices that may be left out, statements, and hundredths made by hand. */
const IN_OTHER_WORDS = /\b(?:decimals|places)(?:\?: number| = 2)\b|\bROUND\([^`]*?, 2\)|\* 100\) \/ 100\b/g

function faultsOf(file: string): string[] {
  const code = codeOf(file)
  const imported = new Set(
    [...code.matchAll(/^import \{([^}]*)\} from '[^']*\/core\//gm)].flatMap(([, names = '']) =>
      names.split(',').map((name) => name.trim()),
    ),
  )
  const isPage = file.startsWith('web/')
  const calls = callsIn(code).filter(
    (call) =>
      (imported.has(call.name) && (DEAF.has(call.name) || isUntold(call))) || (isPage && isFixed(call)),
  )
  const others = [...code.matchAll(IN_OTHER_WORDS), ...(isPage ? code.matchAll(FIXED) : [])].map(
    ({ 0: text, index }) => `${file}:${code.slice(0, index).split('\n').length} ${text}`,
  )
  return [...calls.map(({ name, parts, line }) => `${file}:${line} ${name}(${parts.join(', ')})`), ...others]
}

it('nobody leaves to chance to how many decimals money is rounded or shown', () => {
  assert.ok(
    TOLD_AT.get('round') === 1 && TOLD_AT.get('sum') === 2 && DEAF.has('sumProduct'),
    'The rules are not found.',
  )
  assert.ok(WRITTEN_AT.get('groupDigits') === 1 && WRITTEN_AT.get('moneyText') === 2)
  const reckoning = sources('{src,web}/**/*.ts').filter((file) => !NO_MONEY.test(file))
  assert.deepEqual(reckoning.flatMap(faultsOf), [])
})
