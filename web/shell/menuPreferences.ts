/** Lets each user hide sidebar entries, separately in each company. */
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
import { mayOpenScreen } from './routes.ts'
import { session } from './session.ts'

const PATH = 'tenant/user/menu-preferences'

/**
 * The slot shared by loading, saving and resetting, so that an answer superseded by a later request is
 * dropped.
 */
const requestSlot = {}

/** The key in `localStorage`. The next visit starts with the stored sidebar. */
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
  const isLatest = latest(requestSlot)
  const answer = await callApi<MenuPreferences>('GET', PATH)
  if (!isLatest()) return
  if (answer.ok && Array.isArray(answer.data?.hiddenItems)) storeHidden(answer.data.hiddenItems)
  else console.warn('Could not load the menu preferences:', answer.message)
}

function storeHidden(hidden: string[]): void {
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

/** Entries that the user may not open show the stored preference but are disabled. */
function toggle(screen: MenuScreen): Html {
  const isLocked = !mayOpenScreen(screen)
  return html`<label class="check"><input type="checkbox" class="menu-pref-toggle" name="${menuKeyOf(screen)}"
    ${!isHidden(screen) && html`checked`} ${isLocked && html`disabled`}>${icon(screen.menu.icon)}${screen.menu.title}
    ${isLocked && html`<span class="badge">غير مصرح بالصلاحيات</span>`}</label>`
}

const toggles = () => document.querySelectorAll<HTMLInputElement>('.menu-pref-toggle')

/** Sets all enabled boxes of the dialog. Does not save. */
export function toggleAllMenuPreferences(showAll: boolean): void {
  for (const box of toggles()) if (!box.disabled) box.checked = showAll
}

/** `shown` contains only enabled boxes, so disabled entries are no longer stored as hidden. */
async function handleSaveMenuPreferences(
  shown: FieldValues<Record<string, boolean>>,
): Promise<Answer<MenuPreferences>> {
  if (![...toggles()].some(({ checked }) => checked))
    return refused('يرجى إبقاء عنصر واحد على الأقل ظاهراً في القائمة الجانبية.')
  const hiddenItems = Object.keys(shown).filter((key) => !shown[key])
  latest(requestSlot)
  const answer = await callApi<MenuPreferences>('PUT', PATH, { hiddenItems })
  if (answer.ok) storeHidden(answer.data?.hiddenItems ?? hiddenItems)
  return answer
}

async function handleResetMenuPreferences(): Promise<void> {
  const dialog = document.querySelector('.modal-content')
  latest(requestSlot)
  const answer = await callApi<MenuPreferences>('DELETE', PATH)
  if (!answer.ok) return showToast(answer.message, 'error')
  storeHidden([])
  if (dialog?.isConnected) closeModal(true)
  showToast('تمت استعادة الإعدادات الافتراضية للقائمة الجانبية بنجاح.', 'success')
}
