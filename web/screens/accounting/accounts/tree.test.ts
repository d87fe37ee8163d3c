import assert from 'node:assert/strict'
import { it } from 'node:test'
import type { SearchMode } from '../../../engines/index.ts'
import { getAccountNature, getAccountTypeDisplay } from './display.ts'
import { type AccountTreeNode, buildAccountTree, type ChartAccount } from './tree.ts'
import { branch, flattenVisibleAccountTree } from './visible.ts'

const TYPES = { 1: 'ASSET', 2: 'LIABILITY', 3: 'EXPENSE', 4: 'REVENUE', 5: 'EXPENSE' } as const

/** The code is also the id. */
const account = (code: string, more: Partial<ChartAccount> = {}): ChartAccount => ({
  id: code,
  code,
  name_ar: `حساب ${code}`,
  name_en: null,
  type: TYPES[code.trim().charAt(0) as unknown as keyof typeof TYPES] ?? 'ASSET',
  category: null,
  parent_id: null,
  is_parent: 0,
  is_posting: 1,
  ...more,
})

/** Codes, with children in brackets. */
const outline = ({ code, children }: AccountTreeNode): string =>
  children.length > 0 ? `${code}(${children.map(outline).join(' ')})` : code

const outlineOf = (...accounts: ChartAccount[]) => buildAccountTree(accounts).map(outline).join(' ')
const treeOf = (codes: string) => outlineOf(...codes.split(' ').map((code) => account(code)))

it('places accounts by old and new codes', () => {
  const cases: [codes: string, tree: string][] = [
    ['', '1(11 12) 2 3 4'],
    // Ranges of customers and suppliers
    ['122 122000 122001 1220001 1221005', '1(11 12(122(122000(1220001) 122001(1221005)))) 2 3 4'],
    ['231 231000 231001 2310002 2311007', '1(11 12) 2(231(231000(2310002) 231001(2311007))) 3 4'],
    // The first matching range decides, even if its group is missing.
    ['122000 1221005', '1(11 12(122000 1221005)) 2 3 4'],
    // Codes of the older scheme
    ['121 1010 1020 2 10', '1(11 12(10 121(1010 1020))) 2 3 4'],
    ['311 5020 5999', '1(11 12) 2 3(311(5020) 5999) 4'],
    // Fallback groups are never placed below themselves or each other.
    ['21 23 31 32 41 2100 5100 4900', '1(11 12) 2(21 23(2100)) 3(31 32(5100)) 4(41(4900))'],
    ['31 5100', '1(11 12) 2 3(31(5100)) 4'],
  ]
  for (const [codes, tree] of cases) assert.equal(codes ? treeOf(codes) : outlineOf(), tree, codes)
})

it('places accounts by their stored parent first, but never moves main groups', () => {
  const stored = [
    account('11', { id: 'a', parent_id: 'x' }),
    account('41', { id: 'x' }),
    account('9', { parent_id: 'a' }),
    account('1500', { category: 'fixed_asset' }),
    account('1600', { name_ar: 'أصول غير متداولة أخرى' }),
    account('1700', { parent_id: 'gone' }),
    account('7', { type: 'OTHER' as never }),
  ]
  assert.equal(outlineOf(...stored), '1(11(9 1500 1600) 12(7 1700)) 2 3 4(41)')

  const [assets, liabilities] = buildAccountTree([account('1', { nature: 'دائن', name_ar: 'الأصول' })])
  assert.deepEqual(
    [assets?.name_ar, assets?.nature, assets?.is_virtual, liabilities?.is_virtual],
    ['الأصول', 'مدين', undefined, true],
  )
  assert.deepEqual(assets?.children[0]?._parentAccount, { id: '1', code: '1', name_ar: 'الأصول' })
})

it('derives nature and kind from the code before the type', () => {
  const natures = ['311004', '323005', '323000', '411001', '3230', '411000', ' 321004 '].map((code) =>
    getAccountNature(account(code)),
  )
  assert.deepEqual(natures, ['دائن', 'دائن', 'مدين', 'مدين', 'مدين', 'دائن', 'دائن'])
  assert.equal(getAccountNature(account('5', { nature: 'دائن' })), 'دائن')
  assert.equal(getAccountNature(account('411001', { nature: 'دائن' })), 'مدين')

  const kinds: [ChartAccount & { children?: object[] }, string][] = [
    [{ ...account('122000'), children: [{}] }, 'فرعي'],
    [account('123'), 'رئيسي'],
    [account('5'), 'فرعي'],
    [account('5', { is_posting: 0 }), 'رئيسي'],
    [{ ...account('5'), children: [{}] }, 'رئيسي'],
  ]
  for (const [one, kind] of kinds) assert.equal(getAccountTypeDisplay(one), kind, one.code)
})

it('shows search results with their ancestors, and otherwise the expanded accounts', () => {
  const roots = buildAccountTree([
    account('12', { name_ar: 'أصول متداولة' }),
    account('121', { name_ar: 'النقدية', name_en: 'Cash', parent_id: '12' }),
    account('121000', { name_ar: 'خزينة الفرع', parent_id: '121' }),
    account('121004', { name_ar: 'بنك', name_en: 'Bank 121000', parent_id: '121' }),
  ])
  const shown = (text: string, mode?: SearchMode, expanded?: Set<string>) => {
    const { visible, totalMatches } = flattenVisibleAccountTree(roots, expanded, text, mode)
    const rows = visible.map(
      ({ node, depth, isMatch, isExpanded }) =>
        `${'.'.repeat(depth)}${node.code}${isMatch ? '!' : ''}${isExpanded ? '-' : ''}`,
    )
    return `${totalMatches}: ${rows.join(' ')}`
  }
  assert.equal(shown(''), '0: 1 2 3 4')
  assert.equal(shown(' \u064B'), '0: 1 2 3 4')
  assert.equal(shown('', 'all', new Set(['__tree_root_1', '121'])), '0: 1- .11 .12 2 3 4')
  assert.equal(shown('CASH', 'all', new Set()), '1: 1- .12- ..121!-')
  assert.equal(shown('121000'), '2: 1- .12- ..121- ...121000! ...121004!')
  assert.equal(shown('121000', 'code'), '1: 1- .12- ..121- ...121000!')
  assert.equal(shown('النقديه', 'code'), '0: ')
  assert.equal(shown('اصول'), '3: 1!- .11! .12!-')

  const { visible } = flattenVisibleAccountTree(roots, undefined, 'cash')
  assert.deepEqual(
    visible.map(({ parentContext }) => parentContext),
    [null, null, '12 - أصول متداولة'],
  )
  assert.equal(roots.flatMap(branch).length, 9)
})
