/** The choices in forms for salary components. Payroll depends on these codes. */

const EARNING = { nature: 'EARNING', is_variable: 0, is_statutory: 0 } as const
const DEDUCTION = { ...EARNING, nature: 'DEDUCTION' } as const

/** The types of components, each with its default settings. */
export const COMPONENT_KINDS = {
  BASIC_SALARY: EARNING,
  ALLOWANCE: EARNING,
  BONUS: { ...EARNING, is_variable: 1 },
  OVERTIME: { ...EARNING, is_variable: 1 },
  DEDUCTION,
  ADVANCE_DEDUCTION: { ...DEDUCTION, is_variable: 1 },
  STATUTORY_DEDUCTION: { ...DEDUCTION, is_statutory: 1 },
  EMPLOYER_CONTRIBUTION: { nature: 'EMPLOYER_COST', is_variable: 0, is_statutory: 1 },
} as const

export type ComponentType = keyof typeof COMPONENT_KINDS
export const COMPONENT_TYPES = Object.keys(COMPONENT_KINDS) as ComponentType[]

export const NATURES = ['EARNING', 'DEDUCTION', 'EMPLOYER_COST'] as const
export type Nature = (typeof NATURES)[number]

export const CALCULATION_METHODS = [
  'FIXED_AMOUNT',
  'PERCENT_OF_BASIC',
  'HOURLY_RATE_MULTIPLIER',
  'DAILY_RATE_MULTIPLIER',
  'POLICY_CONFIGURED_RATE',
] as const
export type CalculationMethod = (typeof CALCULATION_METHODS)[number]

export const FREQUENCIES = [
  'MONTHLY_RECURRING',
  'ONE_TIME',
  'ATTENDANCE_LINKED',
  'INSTALLMENT_SCHEDULE',
] as const
export type Frequency = (typeof FREQUENCIES)[number]

export const ELIGIBILITY_SCOPES = [
  'ALL_EMPLOYEES',
  'DEPARTMENT',
  'POSITION',
  'EMPLOYMENT_TYPE',
  'ASSIGNED_ONLY',
] as const
export type EligibilityScope = (typeof ELIGIBILITY_SCOPES)[number]

/** The value if it is one of the words, otherwise undefined. */
export const findWord = <Word extends string>(words: readonly Word[], value: unknown): Word | undefined =>
  words.find((word) => word === value)

/** The given nature if it is valid, otherwise the one that follows from the type. */
export const _resolveNatureFromComponentType = (type: ComponentType, sentNature?: unknown): Nature =>
  findWord(NATURES, sentNature) ?? COMPONENT_KINDS[type].nature
