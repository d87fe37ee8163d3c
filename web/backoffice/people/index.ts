import { erpModules } from '../../kit/index.ts'
import { renderAdmins } from './admins/screen.ts'
import { renderUsers } from './users/screen.ts'

Object.assign(erpModules, { renderUsers, renderAdmins })
