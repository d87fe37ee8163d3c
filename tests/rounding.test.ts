/**
 * Currencies have two, three or no decimals, so code that rounds or shows money must say how many. These
 * checks search the source code for places that don't.
 */
import assert from 'node:assert/strict'
import { globSync, readFileSync } from 'node:fs'
import { it } from 'node:test'

/** Code without amounts of money: infrastructure, and days and hours of employees. */
const NO_MONEY =
  /^src\/(access|audit|backoffice|backup|db|http|platform|setup|hr\/(attendance|leave|shifts))\//

const sources = (pattern: string): string[] =>
  globSync(pattern)
    .map((file) => file.replaceAll('\\', '/'))
    .filter((file) => !/\.(test|bench|fixture)\.ts$/.test(file))

/** The source of a file without its comments, which have lines of their own. */
const codeOf = (file: string): string => readFileSync(file, 'utf8').replace(/^[ \t]*(\/\/|\/?\*).*$/gm, '')

/**
 * Splits the text between a bracket, which was opened before `start`, and its closing bracket at the commas.
 */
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

/** The exported functions of a file, with their parameters and code. */
const exportsOf = (file: string) => {
  const code = codeOf(file)
  return [...code.matchAll(/^export (?:function|const) (\w+)(?: = )?(?:<[^()]*>)?\(/gm)].map((found) => {
    const end = code.indexOf('\nexport ', found.index + 1)
    const takes = partsFrom(code, found.index + found[0].length)
    return { name: found[1] as string, takes, body: code.slice(found.index, end < 0 ? undefined : end) }
  })
}

const shared = sources('core/**/*.ts').flatMap(exportsOf)

/** The functions with a parameter `decimals = 2`, and its position. */
const DECIMALS_POSITIONS = new Map(
  shared
    .map(({ name, takes }) => [name, takes.findIndex((part) => part.startsWith('decimals = 2'))] as const)
    .filter(([name, position]) => position >= 0 && !name.startsWith('is')),
)

/**
 * Whether a call omits the decimals. A bare 2 is wrong too: the decimals of percentages are a named constant.
 */
const omitsDecimals = ({ name, parts }: Call): boolean => {
  const position = DECIMALS_POSITIONS.get(name)
  return position !== undefined && /^(2|undefined)?$/.test(parts[position] ?? '')
}

/** The functions that round to two decimals because they have no parameter for them. */
const ALWAYS_TWO_DECIMALS = new Set(
  shared
    .filter(({ name, body }) => !DECIMALS_POSITIONS.has(name) && callsIn(body).some(omitsDecimals))
    .map(({ name }) => name),
)

/** The functions that format an amount, and the position of their parameter for decimals. */
const FORMATTING_POSITIONS = new Map(
  [...shared, ...sources('web/{engines,frame}/**/*.ts').flatMap(exportsOf)]
    .map(({ name, takes }) => [name, takes.findIndex((part) => /^decimals\b/.test(part))] as const)
    .filter(([name, position]) => position >= 0 && !DECIMALS_POSITIONS.has(name)),
)

/** Whether a call shows a fixed number of decimals. */
const hasFixedDecimals = ({ name, parts }: Call): boolean =>
  /^\d+$/.test(parts[FORMATTING_POSITIONS.get(name) ?? -1] ?? '')
const FIXED_DECIMALS = /\.toFixed\(\d*\)|FractionDigits: \d/g

/** Other forms of the same mistake: optional parameters, SQL, and rounding by hand. */
const OTHER_MISTAKES = /\bdecimals(?:\?: number| = 2)\b|\bROUND\([^`]*?, 2\)|\* 100\) \/ 100\b/g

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
      (imported.has(call.name) && (ALWAYS_TWO_DECIMALS.has(call.name) || omitsDecimals(call))) ||
      (isPage && hasFixedDecimals(call)),
  )
  const others = [...code.matchAll(OTHER_MISTAKES), ...(isPage ? code.matchAll(FIXED_DECIMALS) : [])].map(
    ({ 0: text, index }) => `${file}:${code.slice(0, index).split('\n').length} ${text}`,
  )
  return [...calls.map(({ name, parts, line }) => `${file}:${line} ${name}(${parts.join(', ')})`), ...others]
}

it('code that rounds or shows money always says how many decimals', () => {
  assert.ok(
    DECIMALS_POSITIONS.get('round') === 1 &&
      DECIMALS_POSITIONS.get('sum') === 2 &&
      ALWAYS_TWO_DECIMALS.has('sumProduct'),
    'The functions of core/ were not found.',
  )
  assert.ok(FORMATTING_POSITIONS.get('groupDigits') === 1 && FORMATTING_POSITIONS.get('moneyText') === 2)
  const files = sources('{src,web}/**/*.ts').filter((file) => !NO_MONEY.test(file))
  assert.deepEqual(files.flatMap(faultsOf), [])
})
