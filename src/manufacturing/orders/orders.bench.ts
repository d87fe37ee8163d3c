/** The register of a workshop that has made 5,000 orders. */
import { addBusyWorkshop } from '../../../tests/busyWorkshop.ts'
import { reportOpenings } from '../../../tests/openings.ts'

addBusyWorkshop(5000, 10)
await reportOpenings('production-orders')
