import type Handle from 'toolkit/Handle'
import { handles, listen } from 'toolkit/Handle'
import { hasWork } from '../../../unsaved/keepWork'

/**
 * Ends what is being entered when the page is left or goes to the background, before anybody else hears of it: what
 * can be taken is on its way then and kept. The page asks as long as something isn't saved.
 */
export default function commitOnLeave(commit: () => void, isValid: () => boolean): Handle {
  const options = { capture: true }
  return handles(
    listen(document, 'visibilitychange', () => document.hidden && commit(), options),
    listen(window, 'pagehide', commit, options),
    listen(
      window,
      'beforeunload',
      (event) => {
        commit()
        if (!isValid() || hasWork()) event.preventDefault()
      },
      options,
    ),
  )
}
