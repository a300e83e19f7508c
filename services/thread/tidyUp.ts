import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'

setFlagsFromString('--expose-gc')
const collect: () => void = runInNewContext('gc')
let resting: NodeJS.Timeout | undefined

/** Milliseconds without work. Users who are only looking at a result usually continue sooner. */
const patience = 60_000

/** Frees memory that this thread no longer needs once it's idle. An idle thread doesn't do that by itself. */
export default function tidyUp() {
  clearTimeout(resting)
  resting = setTimeout(() => {
    tidy()
    // Images release their pixels only after the first run, so tidy up again.
    resting = setTimeout(tidy, 500).unref()
  }, patience).unref()
}

function tidy() {
  // Also compact the memory. Otherwise, what is left remains scattered over all the memory that was ever used.
  setFlagsFromString('--compact-on-every-full-gc')
  collect()
  setFlagsFromString('--no-compact-on-every-full-gc')
}
