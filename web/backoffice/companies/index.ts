import { addMembers } from '../../kit/index.ts'
import { renderCompanies } from './list.ts'
import { renderOverview } from './overview.ts'

export const members = addMembers({ renderOverview, renderCompanies })
