import { erpModules } from '../../kit/index.ts'
import { renderAudit } from './screen.ts'

Object.assign(erpModules, { renderAudit })
