import { createMovementPoster, type OrderMovement } from '../movementPoster.ts'
import { syncProductionOrderCosts } from './costSync.ts'
import { getProductionOrder, type ProductionOrderDetails } from './orders.ts'
import './earlierIssues.ts'
import './repricing.ts'

export type Movement<Input, Result> = OrderMovement<ProductionOrderDetails, Input, Result>

export const postOrderMovement = createMovementPoster<ProductionOrderDetails>({
  getProductionOrder,
  syncProductionOrderCosts,
})
