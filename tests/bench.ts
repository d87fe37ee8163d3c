/**
 * Measures benchmarks against a baseline on the same file in the same run, so that results don't depend on
 * the machine.
 */

const ROUNDS = 30
/** For work that takes so long that few runs give a reliable median. */
const SLOW_ROUNDS = 7

function timeOf(work: () => void, repeat: number): number {
  const start = performance.now()
  for (let i = 0; i < repeat; i++) work()
  return (performance.now() - start) / repeat
}

function repeatsFor(work: () => void): number {
  if (timeOf(work, 1) > 50) return 1
  timeOf(work, 20)
  return Math.max(1, Math.round(5 / timeOf(work, 20)))
}

const median = (values: number[]): number => values.sort((a, b) => a - b)[values.length >> 1] ?? 0

/** Prints how many times as long `ours` takes as the baseline `bare`, with the agreed limit. */
export function compare(name: string, ours: () => void, bare: () => void, limit: number): void {
  const repeats = [repeatsFor(ours), repeatsFor(bare)] as const
  const times = Array.from(
    { length: Math.max(...repeats) === 1 ? SLOW_ROUNDS : ROUNDS },
    () => [timeOf(ours, repeats[0]), timeOf(bare, repeats[1])] as const,
  )
  const ratio = median(times.map(([own, plain]) => own / plain))
  const own = median(times.map(([time]) => time))
  const plain = median(times.map(([, time]) => time))
  print(name, `${ratio.toFixed(2)} × bare`, `${limit} ×`, ratio <= limit, `${ms(own)} against ${ms(plain)}`)
}

/** Prints a time that has no baseline. */
export function reportTime(name: string, timesMs: number[], limitMs: number): void {
  const time = median(timesMs)
  print(name, ms(time), ms(limitMs), time <= limitMs, '')
}

export function reportMemory(name: string, bytes: number, limitBytes: number): void {
  print(name, gb(bytes), gb(limitBytes), bytes <= limitBytes, '', 'LARGER')
}

const gb = (bytes: number): string => `${(bytes / 1e9).toFixed(2)} GB`

const ms = (time: number): string => (time < 1 ? `${(time * 1000).toFixed(1)} µs` : `${time.toFixed(1)} ms`)

function print(
  name: string,
  measured: string,
  agreed: string,
  isWithinLimit: boolean,
  detail: string,
  fault = 'SLOWER',
): void {
  console.log(
    `${isWithinLimit ? '✔' : `✖ ${fault}`} ${name}: ${measured} (agreed: ${agreed}) ${detail}`.trimEnd(),
  )
}
