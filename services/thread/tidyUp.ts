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
    // Images only release their pixels now.
    resting = setTimeout(tidy, 500).unref()
  }, patience).unref()
}

function tidy() {
  // Otherwise, the rest remains scattered over all the memory that was ever used.
  setFlagsFromString('--compact-on-every-full-gc')
  collect()
  setFlagsFromString('--no-compact-on-every-full-gc')
}
