import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'

setFlagsFromString('--expose-gc')
const collect: () => void = runInNewContext('gc')
let resting: NodeJS.Timeout | undefined

/** Milliseconds without work. Whoever only looks at what came goes on before. */
const patience = 60_000

/** Gives back what this thread doesn't need any more, once it rests: by itself, one that rests keeps it. */
export default function tidyUp() {
  clearTimeout(resting)
  resting = setTimeout(() => {
    tidy()
    // Pictures let go of their pixels only now.
    resting = setTimeout(tidy, 500).unref()
  }, patience).unref()
}

function tidy() {
  // Else what is left lies scattered over all the memory that was ever used.
  setFlagsFromString('--compact-on-every-full-gc')
  collect()
  setFlagsFromString('--no-compact-on-every-full-gc')
}
