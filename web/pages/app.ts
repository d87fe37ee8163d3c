import { publishEngines } from '../engines/index.ts'
import { publishFrame } from '../frame/index.ts'
import { openShell } from '../shell/index.ts'

publishEngines()
publishFrame()
openShell()
