/** The rights matrix shared by the screens for users and roles: its labels and check boxes. */

/** The columns of the matrix, in display order. */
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

/** The enabled boxes. Disabled ones show rights that come from the user's role. */
const freeBoxes = (): HTMLInputElement[] => boxes().filter(({ disabled }) => !disabled)

export function updatePermCounter(): void {
  const counter = document.getElementById('perm-counter-badge')
  const ticked = boxes().filter(({ checked }) => checked)
  if (counter) counter.textContent = `تم تحديد (${ticked.length}) من (${boxes().length}) صلاحية`
}

/** Sets all boxes in rows that the search has not hidden. */
export function toggleAllUserPerms(check: boolean): void {
  tick(
    freeBoxes().filter((box) => box.closest('.perm-resource-row')?.checkVisibility() ?? true),
    check,
  )
}

/** Checks all boxes of a module, or clears them if all are checked. */
export function toggleModulePerms(module: string): void {
  const ofModule = freeBoxes().filter(({ dataset }) => dataset.mod === module)
  tick(ofModule, !ofModule.every(({ checked }) => checked))
}

function tick(some: readonly HTMLInputElement[], checked: boolean): void {
  for (const box of some) box.checked = checked
  updatePermCounter()
}
