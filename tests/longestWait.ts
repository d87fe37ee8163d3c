/**
 * Loaded into the server of a test, which asks it how long one piece of its work has kept others waiting since the last
 * time: in milliseconds that the processor has worked, so that a busy machine makes no difference.
 */
const worked = () => {
  const { user, system } = process.threadCpuUsage()
  return (user + system) / 1000
}

let [longest, before] = [0, worked()]

function look(): void {
  const now = worked()
  longest = Math.max(longest, now - before)
  before = now
}

setInterval(look, 5).unref()

process.on('message', (message) => {
  if (message !== 'longest wait') return
  look()
  process.send?.({ longest })
  longest = 0
})
