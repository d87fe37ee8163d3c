import { numberOrZero, readNumber, round, safeDivide } from './numbers.ts'

/*
 * Totals, conditions and look-ups over lists, whose values may be unchecked input. The program uses the totals only;
 * the conditions and look-ups have no callers.
 */

/** A list from outside may be missing; it then counts as empty. */
export type List<Item> = readonly Item[] | null | undefined

/** Takes a value from an item: a function, or the name or index of a member. */
export type Selector<Item> = ((item: Item) => unknown) | keyof Item

export type Predicate<Item> = (item: Item) => unknown

type Selected<Item, By> = By extends (item: never) => infer Value
  ? Value
  : By extends keyof Item
    ? Item[By]
    : never

export function sum<Item>(list: List<Item>, selector: Selector<Item> = identity, decimals = 2): number {
  let sum = 0
  for (const item of itemsOf(list)) sum += numberOrZero(pick(item, selector))
  return round(sum, decimals)
}

export function sumIf<Item>(
  list: List<Item>,
  predicate: Predicate<Item>,
  selector: Selector<Item> = identity,
  decimals = 2,
): number {
  return typeof predicate === 'function' ? sum(itemsPassing(list, [predicate]), selector, decimals) : 0
}

export function sumIfs<Item>(
  list: List<Item>,
  criteria: List<Predicate<Item>>,
  selector: Selector<Item> = identity,
): number {
  return Array.isArray(criteria) ? sum(itemsPassing(list, criteria), selector) : 0
}

/** The total of the items that pass all filters; without filters, of all items. */
export function subtotal<Item>(
  list: List<Item>,
  filters: List<Predicate<Item>> = [],
  selector: Selector<Item> = identity,
): number {
  return sum(itemsPassing(list, filters), selector)
}

export function count<Item>(list: List<Item>, predicate?: Predicate<Item>): number {
  return itemsPassing(list, typeof predicate === 'function' ? [predicate] : []).length
}

export const countIf = count

export function countIfs<Item>(list: List<Item>, criteria: List<Predicate<Item>>): number {
  return Array.isArray(criteria) ? itemsPassing(list, criteria).length : 0
}

/**
 * The mean of the items that have a number, computed from their rounded total so that it agrees with the
 * total on screen.
 */
export function average<Item>(list: List<Item>, selector: Selector<Item> = identity): number {
  const numbers = numbersOf(list, selector)
  return round(safeDivide(sum(numbers), numbers.length))
}

// An empty list gives an infinity, which `round` turns into 0.
export function min<Item>(list: List<Item>, selector: Selector<Item> = identity): number {
  return round(numbersOf(list, selector).reduce((a, b) => Math.min(a, b), Number.POSITIVE_INFINITY))
}

export function max<Item>(list: List<Item>, selector: Selector<Item> = identity): number {
  return round(numbersOf(list, selector).reduce((a, b) => Math.max(a, b), Number.NEGATIVE_INFINITY))
}

/** The sum of one value times another over all items, such as quantity times price. */
export function sumProduct<Item>(list: List<Item>, a: Selector<Item>, b: Selector<Item>): number {
  return round(total(itemsOf(list).map((item) => numberOrZero(pick(item, a)) * numberOrZero(pick(item, b)))))
}

/** The weighted mean. Items without a positive weight are left out. */
export function weightedAverage<Item>(
  list: List<Item>,
  weightSelector: Selector<Item>,
  valueSelector: Selector<Item>,
): number {
  let totalWeight = 0
  let weightedSum = 0
  for (const item of itemsOf(list)) {
    const weight = numberOrZero(pick(item, weightSelector))
    if (weight <= 0) continue
    totalWeight += weight
    weightedSum += weight * numberOrZero(pick(item, valueSelector))
  }
  return round(safeDivide(weightedSum, totalWeight), 4)
}

/** The value, or the function's result. The fallback replaces null, undefined, NaN and a thrown error. */
export function ifError<Value, Fallback>(
  value: Value | (() => Value),
  fallback: Fallback,
): NonNullable<Value> | Fallback {
  try {
    const result = evaluate(value)
    return result === undefined || result === null || Number.isNaN(result) ? fallback : result
  } catch {
    return fallback
  }
}

/** Returns one of two values. A value given as a function is computed only if it is chosen. */
export function ifCondition<Yes, No>(
  condition: unknown,
  trueValue: Yes | (() => Yes),
  falseValue: No | (() => No),
): Yes | No {
  return evaluate(condition) ? evaluate(trueValue) : evaluate(falseValue)
}

export function andCondition(...conditions: unknown[]): boolean {
  return conditions.every((condition) => evaluate(condition))
}

export function orCondition(...conditions: unknown[]): boolean {
  return conditions.some((condition) => evaluate(condition))
}

/**
 * Finds the first row by one column and returns another of its columns, or null. Case and surrounding blanks
 * are ignored.
 */
export function vlookup<Row, By extends Selector<Row>>(
  lookupValue: unknown,
  table: List<Row>,
  lookupColumn: Selector<Row>,
  returnColumn: By,
): Selected<Row, By> | null {
  const index = indexOfValue(lookupValue, table, lookupColumn)
  return index < 0 ? null : pick(itemsOf(table)[index] as Row, returnColumn)
}

/** Finds a value in one list and returns the element at the same index of another, or `returns(index)`. */
export function xlookup<Value, Missing = null>(
  lookupValue: unknown,
  lookupList: List<unknown>,
  returns: List<Value> | ((index: number) => Value),
  valueIfNotFound: Missing = null as Missing,
): Value | Missing {
  const index = indexOfValue(lookupValue, lookupList, identity)
  if (index < 0) return valueIfNotFound
  if (typeof returns === 'function') return returns(index)
  return itemsOf(returns)[index] ?? valueIfNotFound
}

/** The first item that passes the predicate, or its `returnKey`; null if none passes. */
export function indexMatch<Item>(list: List<Item>, predicate: Predicate<Item>): Item | null
export function indexMatch<Item, By extends Selector<Item>>(
  list: List<Item>,
  predicate: Predicate<Item>,
  returnKey: By,
): Selected<Item, By> | null
export function indexMatch<Item>(
  list: List<Item>,
  predicate: Predicate<Item>,
  returnKey?: Selector<Item>,
): unknown {
  const match = typeof predicate === 'function' && itemsOf(list).find((item) => predicate(item))
  if (!match) return null
  return returnKey ? pick(match, returnKey) : match
}

const identity = (item: unknown): unknown => item

function itemsOf<Item>(list: List<Item>): readonly Item[] {
  return Array.isArray(list) ? list : []
}

function pick<Item, By extends Selector<Item>>(item: Item, selector: By): Selected<Item, By> {
  const value = typeof selector === 'function' ? selector(item) : item?.[selector as keyof Item]
  return value as Selected<Item, By>
}

/** Leaves out values that are not numbers. */
function numbersOf<Item>(list: List<Item>, selector: Selector<Item>): number[] {
  return itemsOf(list)
    .map((item) => readNumber(pick(item, selector)))
    .filter((number) => !Number.isNaN(number))
}

const total = (numbers: readonly number[]): number => numbers.reduce((a, b) => a + b, 0)

function itemsPassing<Item>(list: List<Item>, tests: List<Predicate<Item>>): readonly Item[] {
  return itemsOf(list).filter((item) => itemsOf(tests).every((test) => test(item)))
}

function evaluate<Value>(value: Value | (() => Value)): Value {
  return typeof value === 'function' ? (value as () => Value)() : (value as Value)
}

/**
 * The index of the first item whose selected value is the same text, or -1. Case and surrounding blanks are
 * ignored.
 */
function indexOfValue<Item>(lookupValue: unknown, list: List<Item>, selector: Selector<Item>): number {
  if (lookupValue === undefined || lookupValue === null) return -1
  const key = textKey(lookupValue)
  return itemsOf(list).findIndex((item) => textKey(pick(item, selector)) === key)
}

const textKey = (value: unknown): string => String(value).trim().toLowerCase()
