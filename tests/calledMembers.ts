import { globSync, readFileSync } from 'node:fs'

/** The ways in which source files name members of `erpModules`. */
const MEMBER_PATTERNS = [
  /\b(?:call|renderer|switchTab|action): '([a-z]\w+)'/g,
  /\bcall(?:OnClick|Member)\(\s*'(\w+)'/g,
  /\bheaderButton\([^,]+,\s*'(\w+)'/g,
  // Actions on records, such as `calls.edit`.
  /\b(?:add|edit|toggle|remove|view|print|post|cancel): '([a-z]+[A-Z]\w*)'/g,
]

/** The members of `erpModules` that screens call by name. */
export function findCalledMembers(): string[] {
  const files = globSync([
    'web/{frame,screens,shell}/**/*.ts',
    'src/**/documentKinds.ts',
    'src/dashboard/*.ts',
  ])
  const texts = files.filter((file) => !file.includes('.test.')).map((file) => readFileSync(file, 'utf8'))
  const names = texts.flatMap((text) =>
    MEMBER_PATTERNS.flatMap((call) => [...text.matchAll(call)].map(([, name = '']) => name)),
  )
  return [...new Set(names)]
}
