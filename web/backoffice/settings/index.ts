import { addMembers } from '../../kit/index.ts'
import { renderSettings } from './screen.ts'

export const members = addMembers({ renderSettings })
