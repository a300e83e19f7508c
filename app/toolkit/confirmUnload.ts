import type Handle from './Handle'
import { listen } from './Handle'

/** Until the handle is removed, the browser asks before it closes the page, because something would be lost. */
export default function confirmUnload(): Handle {
  return listen(window, 'beforeunload', (event) => event.preventDefault())
}
