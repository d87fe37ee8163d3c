import { publishEngines } from '../engines/index.ts'
import { openShell } from '../shell/index.ts'

publishEngines()
openShell()
