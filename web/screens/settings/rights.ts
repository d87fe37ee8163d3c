/** Groups permissions for the user and role screens, and computes the changes that their checkboxes make. */
import type { Permission } from '../../../src/db/permissionCatalogue.ts'

export interface Resource {
  key: string
  permissions: Permission[]
}

export interface Module {
  key: string
  resources: Resource[]
}

export function groupPermissions(catalogue: readonly Permission[]): Module[] {
  return [...Map.groupBy(catalogue, ({ module }) => module)].map(([key, ofModule]) => ({
    key,
    resources: [...Map.groupBy(ofModule, ({ resource }) => resource)].map(([key, permissions]) => ({
      key,
      permissions,
    })),
  }))
}

export interface GrantChanges {
  given: Set<string>
  taken: Set<string>
}

/** Compares the checkboxes with the permissions that were granted when they were drawn. */
export function grantChanges(boxes: readonly HTMLInputElement[], held: readonly string[]): GrantChanges {
  const changed = boxes.filter(({ checked, value }) => checked !== held.includes(value))
  const keys = (isGiven: boolean) =>
    new Set(changed.filter(({ checked }) => checked === isGiven).map(({ value }) => value))
  return { given: keys(true), taken: keys(false) }
}

/**
 * The list to save, which replaces the stored one. Applying only the changes keeps permissions without a checkbox and
 * changes that a colleague has made meanwhile.
 */
export const applyChanges = ({ given, taken }: GrantChanges, stored: readonly string[]): string[] =>
  [...new Set(stored).difference(taken).union(given)].sort()
