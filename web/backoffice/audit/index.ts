import { addMembers } from '../../kit/index.ts'
import { renderAudit } from './screen.ts'

export const members = addMembers({ renderAudit })
