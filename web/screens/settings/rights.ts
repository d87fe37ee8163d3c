/** The rights that there are, in the order in which administrators hand them out. */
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
