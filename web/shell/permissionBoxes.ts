/** What the screens on which rights are given have in common: the words of the matrix, and its boxes. */

/** The columns of the matrix, in their order. */
export const ROLE_MATRIX_ACTIONS = [
  { key: 'view', label: 'عرض' },
  { key: 'create', label: 'إنشاء' },
  { key: 'edit', label: 'تعديل' },
  { key: 'delete', label: 'حذف' },
  { key: 'approve', label: 'اعتماد' },
  { key: 'post', label: 'ترحيل' },
  { key: 'cancel', label: 'إلغاء' },
  { key: 'export', label: 'تصدير' },
  { key: 'print', label: 'طباعة' },
] as const

export const ROLE_MATRIX_MODULES: Record<string, string> = {
  accounting: 'الوحدة: الحسابات',
  hr: 'الوحدة: الموارد البشرية',
  inventory: 'الوحدة: المخزون',
  manufacturing: 'الوحدة: التصنيع',
  sales: 'الوحدة: المبيعات',
  purchasing: 'الوحدة: المشتريات',
  projects: 'الوحدة: المشروعات',
  settings: 'الوحدة: الإعدادات',
  warehouse: 'الوحدة: سندات المخازن',
  company: 'الوحدة: الشركة',
}

const boxes = (): HTMLInputElement[] => [
  ...document.querySelectorAll<HTMLInputElement>('.user-perm-checkbox'),
]

/** The boxes that can be ticked. The others show what comes with the user's role. */
const freeBoxes = (): HTMLInputElement[] => boxes().filter(({ disabled }) => !disabled)

export function updatePermCounter(): void {
  const counter = document.getElementById('perm-counter-badge')
  const ticked = boxes().filter(({ checked }) => checked)
  if (counter) counter.textContent = `تم تحديد (${ticked.length}) من (${boxes().length}) صلاحية`
}

/** Ticks or empties the boxes that the search has left on the screen. */
export function toggleAllUserPerms(check: boolean): void {
  tick(
    freeBoxes().filter((box) => box.closest('.perm-resource-row')?.checkVisibility() ?? true),
    check,
  )
}

/** Ticks all boxes of a module, and empties them when all are ticked. */
export function toggleModulePerms(module: string): void {
  const ofModule = freeBoxes().filter(({ dataset }) => dataset.mod === module)
  tick(ofModule, !ofModule.every(({ checked }) => checked))
}

function tick(some: readonly HTMLInputElement[], checked: boolean): void {
  for (const box of some) box.checked = checked
  updatePermCounter()
}
