import { erpModules } from '../../kit/index.ts'
import { renderCompanies } from './list.ts'
import { renderOverview } from './overview.ts'

Object.assign(erpModules, { renderOverview, renderCompanies })
