/**
 * Loaded into a server process by `--import`. On the message "longest wait" it answers with the longest time
 * that the main thread was blocked since the previous message. It counts CPU milliseconds, so that a busy
 * machine makes no difference.
 */
const cpuMs = () => {
  const { user, system } = process.threadCpuUsage()
  return (user + system) / 1000
}

let timer: NodeJS.Timeout | undefined
let longest = 0
let before = 0

function measure(): void {
  const now = cpuMs()
  longest = Math.max(longest, now - before)
  before = now
}

process.on('message', (message) => {
  if (message !== 'longest wait') return
  if (timer) measure()
  timer ??= setInterval(measure, 5).unref()
  process.send?.({ longest })
  longest = 0
  before = cpuMs()
})
