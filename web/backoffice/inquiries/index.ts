import { addMembers } from '../../kit/index.ts'
import { updateInquiriesBadge } from './badge.ts'
import { renderInquiries } from './screen.ts'

export const members = addMembers({ renderInquiries, updateInquiriesBadge })
