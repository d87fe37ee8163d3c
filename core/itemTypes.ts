interface Item {
  item_type?: string | null
  stock_quantity?: number | null
}

/** Whether a product is kept in stock. A service is never there, so it is neither short, nor moved, nor worth anything. */
export const keepsStock = ({ item_type }: Item): boolean => item_type !== 'SERVICE'

/** Whether a storekeeper can move a product. What lay in stock before it was called a service has to get out again. */
export const isMovable = (item: Item): boolean => keepsStock(item) || Boolean(item.stock_quantity)
