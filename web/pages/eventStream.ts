import { serveAllPages } from '../shell/eventStream.ts'

serveAllPages()
