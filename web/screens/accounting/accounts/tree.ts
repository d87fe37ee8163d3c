/** Builds the tree of accounts, also from old charts with other codes or without parents. */
import type { Account } from '../../../../src/ledger/chart/accounts.ts'
import { sortList } from '../../../engines/index.ts'
import {
  codeOf,
  type Described,
  getAccountNature,
  getAccountStatement,
  getAccountTypeDisplay,
} from './display.ts'

type Placed = 'id' | 'code' | 'name_ar' | 'name_en' | 'type' | 'category' | 'parent_id'

export type ChartAccount = Pick<Account, Placed | 'is_parent' | 'is_posting'> & Partial<Account> & Described

export type AccountTreeNode = ChartAccount & {
  children: AccountTreeNode[]
  nature: string
  statement: string
  account_type: string
  /** Missing for roots. */
  _parentAccount?: Pick<Account, 'id' | 'code' | 'name_ar'>
  /** Added to the tree because the chart lacks the account. */
  is_virtual?: true
}

type MainGroup = Pick<Account, 'id' | 'code' | 'name_ar' | 'name_en' | 'type'> & { category?: string }

/** Accounts that the tree always contains. The names are used if the chart lacks them. */
const MAIN_GROUPS: readonly MainGroup[] = [
  { id: '__tree_root_1', code: '1', name_ar: 'أصول', name_en: 'Assets', type: 'ASSET' },
  {
    id: '__tree_sub_11',
    code: '11',
    name_ar: 'أصول غير متداولة (ثابتة)',
    name_en: 'Non-Current & Fixed Assets',
    type: 'ASSET',
    category: 'FIXED_ASSET',
  },
  {
    id: '__tree_sub_12',
    code: '12',
    name_ar: 'أصول متداولة',
    name_en: 'Current Assets',
    type: 'ASSET',
    category: 'CURRENT_ASSET',
  },
  {
    id: '__tree_root_2',
    code: '2',
    name_ar: 'التزامات وحقوق ملكية',
    name_en: 'Liabilities & Equity',
    type: 'LIABILITY',
  },
  { id: '__tree_root_3', code: '3', name_ar: 'مصروفات', name_en: 'Expenses', type: 'EXPENSE' },
  { id: '__tree_root_4', code: '4', name_ar: 'إيرادات', name_en: 'Revenue', type: 'REVENUE' },
]

/** The four roots with their descendants. The given accounts are not modified. */
export function buildAccountTree(accounts?: readonly ChartAccount[] | null): AccountTreeNode[] {
  const nodes = (accounts ?? []).map(nodeOf)
  const byId = new Map(nodes.map((node) => [node.id, node]))
  const byCode = new Map(nodes.map((node) => [node.known_as ?? codeOf(node), node]))
  for (const head of MAIN_GROUPS) byCode.set(head.code, mainGroupNode(head, byCode.get(head.code)))
  const at = (code = '') => byCode.get(code)

  const heads = new Set(MAIN_GROUPS.map(({ code }) => at(code)))
  attachTo(at('11'), at('1'))
  attachTo(at('12'), at('1'))
  for (const node of nodes) {
    if (heads.has(node)) continue
    const code = codeOf(node)
    const linked = byId.get(node.parent_id ?? '')
    attachTo(
      node,
      linked ?? at(parentInRange(code)) ?? at(PARENT_OF_OLD_CODE[code]) ?? at(fallbackParentCode(node, at)),
    )
  }
  const roots = ['1', '2', '3', '4'].flatMap((code) => at(code) ?? [])
  return roots.map(finish)
}

const nodeOf = (account: ChartAccount): AccountTreeNode => ({
  ...account,
  children: [],
  nature: getAccountNature(account),
  statement: getAccountStatement(account),
  account_type: '',
})

/** A main group always has the nature and statement defined here, whatever the stored account says. */
function mainGroupNode(head: MainGroup, stored: AccountTreeNode | undefined): AccountTreeNode {
  const made = nodeOf({ category: null, parent_id: null, is_parent: 1, is_posting: 0, ...head })
  if (!stored) return { ...made, is_virtual: true }
  return Object.assign(stored, { nature: made.nature, statement: made.statement })
}

function attachTo(node: AccountTreeNode | undefined, parent: AccountTreeNode | undefined): void {
  if (!node || !parent) return
  parent.children.push(node)
  node._parentAccount = { id: parent.id, code: parent.code, name_ar: parent.name_ar }
}

function finish(node: AccountTreeNode): AccountTreeNode {
  node.account_type = getAccountTypeDisplay(node)
  node.children = sortList(node.children, 'code', 'asc', { code: 'code' }).map(finish)
  return node
}

/** Code ranges of customer and supplier accounts, with the code of their parent. The first match counts. */
const RANGES: readonly (readonly [codes: RegExp, parent: string])[] = [
  [/^1221/, '122001'],
  [/^231001$/, '231'],
  [/^2311/, '231001'],
  [/^12200[01]$/, '122'],
  [/^231000$/, '231'],
  [/^122000/, '122000'],
  [/^231000/, '231000'],
]

const parentInRange = (code: string): string | undefined => RANGES.find(([codes]) => codes.test(code))?.[1]

/** Parents of accounts from an older numbering scheme. */
const PARENT_OF_OLD_CODE: Readonly<Record<string, string>> = {
  1010: '121',
  1020: '121',
  1100: '122',
  1200: '123',
  1250: '123',
  2100: '231',
  2200: '233',
  3010: '211',
  3020: '211',
  4010: '411',
  4100: '411',
  5010: '327',
  5020: '311',
  5030: '311',
  5040: '324',
  5100: '311',
  5200: '321',
  5300: '327',
}

/**
 * Fallback for accounts that match nothing else: the first of `groups` that the chart has, or else the root.
 */
interface Family {
  types: readonly Account['type'][]
  /** First digits of the codes. */
  digits: string
  groups: readonly string[]
  root: string
}

const FAMILIES: readonly Family[] = [
  { types: ['LIABILITY', 'EQUITY'], digits: '2', groups: ['23', '21'], root: '2' },
  { types: ['EXPENSE'], digits: '356', groups: ['32', '31'], root: '3' },
  { types: ['REVENUE'], digits: '4', groups: ['41'], root: '4' },
]

function fallbackParentCode(node: AccountTreeNode, has: (code: string) => unknown): string {
  const { type } = node
  const code = codeOf(node)
  const own = FAMILIES.find(({ groups }) => groups.includes(code))
  if (own) return own.root

  const first = code.charAt(0)
  if (type === 'ASSET' || first === '1') return isFixedAsset(node) ? '11' : '12'
  const family = FAMILIES.find(
    ({ types, digits }) => types.includes(type) || (first && digits.includes(first)),
  )
  return family ? (family.groups.find(has) ?? family.root) : '12'
}

function isFixedAsset({ category, name_ar, name_en }: AccountTreeNode): boolean {
  return (
    /FIXED|NON_CURRENT|INTANGIBLE/i.test(category ?? '') || /ثابتة|غير متداولة/.test(`${name_ar} ${name_en}`)
  )
}
