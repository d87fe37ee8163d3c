/** Every user may hide entries of the sidebar for himself, in each company anew. */
import type { MenuPreferences } from '../../src/company/menuPreferences.ts'
import {
  type Answer,
  act,
  callApi,
  closeModal,
  type FieldValues,
  type Html,
  html,
  icon,
  latest,
  openForm,
  readStored,
  refused,
  showToast,
  writeStored,
} from '../kit/index.ts'
import { hideEntries, isHidden, type MenuScreen, menuKeyOf, menuSections } from './menu.ts'
import { isOpen } from './routes.ts'
import { session } from './session.ts'

const PATH = 'tenant/user/menu-preferences'

/** Loads, saves and resets take turns here: an answer that an act has overtaken counts no more. */
const turns = {}

/** Where the browser keeps the list, so that the next visit starts with the right sidebar. */
function storageKey(): string | null {
  const { currentUser, currentCompany } = session
  return currentUser && currentCompany ? `qorvelium_menu_prefs_${currentCompany.id}_${currentUser.id}` : null
}

export function loadCachedMenuPreferences(): void {
  const key = storageKey()
  const cached = key && readStored<string[]>('localStorage', key)
  if (Array.isArray(cached)) hideEntries(cached)
}

export async function loadServerMenuPreferences(): Promise<void> {
  if (!storageKey()) return
  const isLatest = latest(turns)
  const answer = await callApi<MenuPreferences>('GET', PATH)
  if (!isLatest()) return
  if (answer.ok && Array.isArray(answer.data?.hiddenItems)) keep(answer.data.hiddenItems)
  else console.warn('Could not load the menu preferences:', answer.message)
}

function keep(hidden: string[]): void {
  const key = storageKey()
  if (key) writeStored('localStorage', key, hidden)
  hideEntries(hidden)
}

export function openSidebarCustomizationModal(): Promise<unknown> {
  const sections = menuSections(({ menu }) => !menu.fixed)
  return openForm<Record<string, boolean>, MenuPreferences>({
    title: 'تخصيص القائمة الجانبية (Sidebar Menu Customization)',
    body: html`
      <p class="text-soft">حدد الأقسام والشاشات التي ترغب في ظهورها بالقائمة الجانبية لراحتك. إخفاء أي شاشة هو تفضيل عرض شخصي ولا يؤثر على صلاحياتك، ويمكنك إعادة إظهارها في أي وقت.</p>
      <div class="toolbar">
        <span class="text-soft">خيارات سريعة:</span>
        <button type="button" class="btn btn-sm" ${act('click', toggleAllMenuPreferences, true)}
          >${icon('view')}إظهار الكل</button>
        <button type="button" class="btn btn-sm btn-quiet text-danger" ${act('click', handleResetMenuPreferences)}
          >${icon('undo')}استعادة الإعدادات الافتراضية</button>
      </div>
      ${sections.map(
        ([title, screens]) =>
          html`<fieldset class="menu-choice"><legend>${title}</legend>${screens.map(toggle)}</fieldset>`,
      )}`,
    submit: { label: 'حفظ التخصيص', busy: 'جاري الحفظ...' },
    onSubmit: handleSaveMenuPreferences,
    done: 'تم حفظ تخصيص القائمة الجانبية بنجاح.',
  })
}

/** The entry of a screen that the user may not open shows what is stored, and cannot be changed. */
function toggle(screen: MenuScreen): Html {
  const isLocked = !isOpen(screen)
  return html`<label class="check"><input type="checkbox" class="menu-pref-toggle" name="${menuKeyOf(screen)}"
    ${!isHidden(screen) && html`checked`} ${isLocked && html`disabled`}>${icon(screen.menu.icon)}${screen.menu.title}
    ${isLocked && html`<span class="badge">غير مصرح بالصلاحيات</span>`}</label>`
}

const toggles = () => document.querySelectorAll<HTMLInputElement>('.menu-pref-toggle')

/** Ticks or empties every box of the dialog that can be changed. Nothing is saved by it. */
export function toggleAllMenuPreferences(showAll: boolean): void {
  for (const box of toggles()) if (!box.disabled) box.checked = showAll
}

/** Gets the boxes that can be changed: a key whose entry is locked leaves the list. */
async function handleSaveMenuPreferences(
  shown: FieldValues<Record<string, boolean>>,
): Promise<Answer<MenuPreferences>> {
  if (![...toggles()].some(({ checked }) => checked))
    return refused('يرجى إبقاء عنصر واحد على الأقل ظاهراً في القائمة الجانبية.')
  const hiddenItems = Object.keys(shown).filter((key) => !shown[key])
  latest(turns)
  const answer = await callApi<MenuPreferences>('PUT', PATH, { hiddenItems })
  if (answer.ok) keep(answer.data?.hiddenItems ?? hiddenItems)
  return answer
}

async function handleResetMenuPreferences(): Promise<void> {
  const dialog = document.querySelector('.modal-content')
  latest(turns)
  const answer = await callApi<MenuPreferences>('DELETE', PATH)
  if (!answer.ok) return showToast(answer.message, 'error')
  keep([])
  if (dialog?.isConnected) closeModal(true)
  showToast('تمت استعادة الإعدادات الافتراضية للقائمة الجانبية بنجاح.', 'success')
}
