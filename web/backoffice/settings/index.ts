import { erpModules } from '../../kit/index.ts'
import { renderSettings } from './screen.ts'

Object.assign(erpModules, { renderSettings })
