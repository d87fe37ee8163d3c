/** The controls that order a list, and the remembered choice. `order.ts` compares the values. */
import { type ActEvent, act } from '../kit/act.ts'
import { type Html, html } from '../kit/html.ts'
import { readStored, writeStored } from '../kit/stored.ts'
import { redrawTable, settingsOf } from './lists.ts'
import { type SortDirection, sortList } from './order.ts'

/** The sort order of a list. Stored for the workstation, not for the user. */
export interface SortPreference {
  field: string
  dir: SortDirection
}

export interface SortField {
  key: string
  label: string
}

const storageKey = (moduleKey: string): string => `vavizazud_arov_${moduleKey}`

export function getPreference(
  moduleKey: string,
  defaultField: string,
  defaultDir: SortDirection = 'asc',
): SortPreference {
  const stored = readStored<Partial<SortPreference>>('localStorage', storageKey(moduleKey))
  return { field: stored?.field || defaultField, dir: stored?.dir || defaultDir }
}

export function setPreference(moduleKey: string, field: string, dir: SortDirection): void {
  writeStored('localStorage', storageKey(moduleKey), { field, dir })
}

/** Sorts by another field and keeps the direction. */
export function handleSortChange(moduleKey: string, field: string): void {
  setPreference(moduleKey, field, currentPreference(moduleKey).dir)
  redrawTable(moduleKey)
}

export function toggleSortDir(moduleKey: string): void {
  handleSortDir(moduleKey, currentPreference(moduleKey).dir === 'asc' ? 'desc' : 'asc')
}

export function handleSortDir(moduleKey: string, dir: SortDirection): void {
  setPreference(moduleKey, currentPreference(moduleKey).field, dir)
  const button = document.getElementById(`sort-toggle-${moduleKey}`)
  if (button) {
    const { label, title } = DIRECTIONS[dir]
    Object.assign(button, { textContent: label, title })
    button.dataset.dir = dir
  }
  redrawTable(moduleKey)
}

function currentPreference(moduleKey: string): SortPreference {
  const { sortDefaultField = 'created_at', sortDefaultDir } = settingsOf(moduleKey)
  return getPreference(moduleKey, sortDefaultField, sortDefaultDir)
}

const DIRECTIONS: Record<SortDirection, { label: string; title: string }> = {
  asc: { label: 'تصاعدي ↑', title: 'الترتيب الحالي: تصاعدي (انقر للتبديل إلى تنازلي)' },
  desc: { label: 'تنازلي ↓', title: 'الترتيب الحالي: تنازلي (انقر للتبديل إلى تصاعدي)' },
}

/** The controls that choose sort field and direction in a list's toolbar. */
export function sortToolbar(
  moduleKey: string,
  fields: readonly SortField[],
  field: string,
  dir: SortDirection,
): Html {
  const { label, title } = DIRECTIONS[dir === 'desc' ? 'desc' : 'asc']
  return html`<div class="toolbar-box">
    <label class="text-soft" for="sort-select-${moduleKey}" title="ترتيب حسب">⇅ ترتيب حسب:</label>
    <select class="input" id="sort-select-${moduleKey}" title="ترتيب حسب" ${act('change', onField, moduleKey)}>${fields.map(
      ({ key, label }) => html`<option value="${key}"${key === field && html` selected`}>${label}</option>`,
    )}</select>
    <button type="button" class="btn" id="sort-toggle-${moduleKey}" data-dir="${dir}" title="${title}"
      ${act('click', toggleSortDir, moduleKey)}>${label}</button>
  </div>`
}

function onField(moduleKey: string, { currentTarget }: ActEvent<'change'>): void {
  handleSortChange(moduleKey, (currentTarget as HTMLSelectElement).value)
}

export const erpSortEngine = {
  getPreference,
  setPreference,
  sortList,
  handleSortChange,
  toggleSortDir,
  handleSortDir,
  renderToolbar: sortToolbar,
}
