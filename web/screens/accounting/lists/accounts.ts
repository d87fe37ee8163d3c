/** The chart of accounts: a tree on screen, a list by code in prints and workbooks. */
import { type SearchQuery, settingsOf } from '../../../engines/index.ts'
import { actionButton, badge, defineList, headerButton, moduleData, wordBadge } from '../../../frame/index.ts'
import { act, callOnClick, type Html, html, icon, type MemberFor } from '../../../kit/index.ts'
import { erpModules } from '../../../shell/modules.ts'
import { getAccountNature, getAccountStatement, getAccountTypeDisplay } from '../accounts/display.ts'
import { type AccountTreeNode, buildAccountTree, type ChartAccount } from '../accounts/tree.ts'
import { ACCOUNT_SEARCH, type AccountTreeRow, flattenVisibleAccountTree } from '../accounts/visible.ts'

type Entry = AccountTreeNode & Omit<AccountTreeRow, 'node'>

/** Root accounts, which cannot be deleted. */
const ROOTS = ['1', '2', '3', '4']

const NATURES = { مدين: { text: 'مدين', tone: 'info' }, other: { text: 'دائن', tone: 'warning' } } as const
const TYPES = { رئيسي: { text: 'رئيسي' }, other: { text: 'فرعي ✓', tone: 'quiet' } } as const

defineList<ChartAccount, Entry>({
  name: 'accounts',
  searchPlaceholder: 'ابحث باسم أو كود الحساب...',
  searchConfig: ACCOUNT_SEARCH,
  sortDefaultField: 'code',
  sortDefaultDir: 'asc',
  sortFields: {},
  printTitle: 'دليل شجرة الحسابات',
  printSubtitle: 'دليل الحسابات المالية المبوب هرمياً',
  outputRights: { export: 'accounting.account.export', print: 'accounting.account.view' },
  filenamePrefix: 'دليل_الحسابات',
  extraHeaderButtons: () => html`
    ${treeButton('توسيع الكل', 'توسيع شجرة الحسابات بالكامل', 'expandAllAccountTreeNodes')}
    ${treeButton('طي الكل', 'طي جميع الحسابات', 'collapseAllAccountTreeNodes')}
    ${headerButton('إضافة حساب', 'openAddAccountModal', 'إضافة حساب جديد')}`,
  columns: [
    { key: 'code', label: 'كود الحساب', type: 'code', look: 'strong' },
    { key: 'name_ar', label: 'اسم الحساب', cell: nameCell },
    { key: 'name_en', label: { workbook: 'الاسم الإنجليزي' }, empty: '-' },
    {
      key: 'nature',
      label: 'طبيعة الحساب',
      value: getAccountNature,
      cell: ({ nature }) => wordBadge(NATURES, nature),
    },
    {
      key: 'statement',
      label: 'القائمة',
      value: getAccountStatement,
      cell: ({ statement }) => statement,
      look: 'nowrap',
    },
    {
      key: 'level',
      label: 'المستوى',
      value: ({ code }) => Math.min(code.length, 4),
      cell: ({ depth }) => badge(String(depth + 1)),
    },
    {
      key: 'account_type',
      label: 'نوع الحساب',
      value: getAccountTypeDisplay,
      cell: ({ account_type }) => wordBadge(TYPES, account_type),
    },
  ],
  arrange: visibleTree,
  rowAttributes: ({ id, depth, hasChildren, isMatch, is_active }) => html`
    class="tree-row ${isMatch && 'found'} ${(hasChildren || depth < 2) && 'strong'} ${!is_active && 'faded'}"
    ${hasChildren && html`data-clickable ${callOnClick('toggleAccountTreeNode', id)}`}`,
  nothingFound: 'لا توجد حسابات تطابق بحثك عن',
})

/** Builds the tree from all accounts instead of `rows`, so that search results keep their ancestors. */
function visibleTree(rows: readonly ChartAccount[], { text, mode }: SearchQuery): Entry[] {
  const roots = buildAccountTree((moduleData.accounts as readonly ChartAccount[] | undefined) ?? rows)
  const { searchConfig } = settingsOf('accounts')
  const expanded = erpModules._expandedAccountIds
  const { visible } = flattenVisibleAccountTree(roots, expanded, text, mode, searchConfig)
  return visible.map(({ node, ...position }) => ({ ...node, ...position }))
}

function nameCell(account: Entry): Html {
  const { name_ar, name_en, depth, isMatch, parentContext, is_virtual } = account
  return html`<div class="tree-cell" style="--depth: ${depth}">
    ${toggleOf(account)}
    <div class="tree-name">
      <span>${name_ar}</span>
      ${name_en && name_en !== name_ar && html`<small class="text-soft">(<bdi>${name_en}</bdi>)</small>`}
      ${isMatch && badge('مطابق ✓', 'success')}
      ${parentContext && badge(`الأصل: ${parentContext}`, undefined, 'الحساب الأب')}
    </div>
    ${!is_virtual && buttonsOf(account)}
  </div>`
}

/** Has no click handler, because a click anywhere in the row expands or collapses the account. */
function toggleOf({ hasChildren, isExpanded }: Entry): Html {
  const tooltip = isExpanded ? 'طي الحساب' : 'توسيع الحساب'
  return hasChildren
    ? html`<button type="button" class="tree-sign" title="${tooltip}" aria-label="${tooltip}"
        aria-expanded="${String(isExpanded)}">${icon(isExpanded ? 'down' : 'next')}</button>`
    : html`<span class="tree-sign">•</span>`
}

function buttonsOf({ id, code, name_ar }: Entry): Html {
  return html`<span class="tree-actions" ${act('click', ignoreClick)}>
    ${actionButton({ text: 'تعديل الحساب', icon: 'edit', call: 'openEditAccountModal', args: [id] })}
    ${
      ROOTS.includes(code)
        ? html`<span class="tree-sign" role="img" title="حساب رئيسي جذري لا يحذف" aria-label="رئيسي">${icon('lock')}</span>`
        : actionButton({
            text: 'حذف الحساب نهائياً',
            icon: 'delete',
            tone: 'danger',
            call: 'deleteAccount',
            args: [id, name_ar],
          })
    }
  </span>`
}

/** Handles clicks between the buttons, so that they do not reach the row and collapse the account. */
const ignoreClick = () => {}

const treeButton = (text: string, tooltip: string, call: MemberFor<[]>): Html =>
  html`<button type="button" class="btn" title="${tooltip}" ${callOnClick(call)}>${text}</button>`
