import { erpModules } from '../../kit/index.ts'
import { updateInquiriesBadge } from './badge.ts'
import { renderInquiries } from './screen.ts'

Object.assign(erpModules, { renderInquiries, updateInquiriesBadge })
