import { erpModules } from '../../kit/index.ts'
import { onSessionEnd } from '../frame/index.ts'
import { renderAdmins } from './admins/screen.ts'
import { renderUsers } from './users/screen.ts'
import { dropFilters } from './users/state.ts'

Object.assign(erpModules, { renderUsers, renderAdmins })

/** The next administrator may not reach the company that was chosen, and would see nobody. */
onSessionEnd(dropFilters)
