import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'

setFlagsFromString('--expose-gc')
const runGC: () => void = runInNewContext('gc')
let timer: NodeJS.Timeout | undefined

/** Milliseconds without work. Users who are only looking at a result usually continue sooner. */
const idleTime = 60_000

/** Frees memory that this thread no longer needs once it's idle. An idle thread doesn't do that by itself. */
export default function scheduleCleanup() {
  clearTimeout(timer)
  timer = setTimeout(() => {
    collectGarbage()
    // Images release their pixels only after the first run, so collect garbage again.
    timer = setTimeout(collectGarbage, 500).unref()
  }, idleTime).unref()
}

function collectGarbage() {
  // Also compact the memory. Otherwise, what is left remains scattered over all the memory that was ever used.
  setFlagsFromString('--compact-on-every-full-gc')
  runGC()
  setFlagsFromString('--no-compact-on-every-full-gc')
}
