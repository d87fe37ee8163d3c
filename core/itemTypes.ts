interface Item {
  item_type?: string | null
  stock_quantity?: number | null
}

/**
 * Whether a product is kept in stock. Services are not: they have no shortages, no moves and no inventory
 * value.
 */
export const keepsStock = ({ item_type }: Item): boolean => item_type !== 'SERVICE'

/**
 * Whether a warehouse document may move a product. A service may have stock left from before its type was
 * changed, which has to be moved out.
 */
export const isMovable = (item: Item): boolean => keepsStock(item) || Boolean(item.stock_quantity)
