import type Handle from './Handle'
import { listen } from './Handle'

/** Until its handle is removed, the page isn't left without a question: something in it would be lost. */
export default function keepPage(): Handle {
  return listen(window, 'beforeunload', (event) => event.preventDefault())
}
