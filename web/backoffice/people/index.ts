import { addMembers } from '../../kit/index.ts'
import { onSessionEnd } from '../frame/index.ts'
import { renderAdmins } from './admins/screen.ts'
import { renderUsers } from './users/screen.ts'
import { dropFilters } from './users/state.ts'

export const members = addMembers({ renderUsers, renderAdmins })

/** The next administrator may have no access to the selected company and would see an empty list. */
onSessionEnd(dropFilters)
