/** The rights that there are, in the order in which administrators hand them out, and what they change of them. */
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

/** What the boxes say other than what was granted when they were drawn. */
export function grantChanges(boxes: readonly HTMLInputElement[], held: readonly string[]): GrantChanges {
  const changed = boxes.filter(({ checked, value }) => checked !== held.includes(value))
  const keys = (isGiven: boolean) =>
    new Set(changed.filter(({ checked }) => checked === isGiven).map(({ value }) => value))
  return { given: keys(true), taken: keys(false) }
}

/**
 * The list to save, which replaces the stored one. What has no box stays in it, and so does what a colleague has changed
 * while the boxes were on screen.
 */
export const applyChanges = ({ given, taken }: GrantChanges, stored: readonly string[]): string[] =>
  [...new Set(stored).difference(taken).union(given)].sort()
