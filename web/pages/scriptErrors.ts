import { captureScriptErrors } from '../shell/scriptErrors.ts'

captureScriptErrors()
