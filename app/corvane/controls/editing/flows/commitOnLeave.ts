import type Handle from 'toolkit/Handle'
import { handles, listen } from 'toolkit/Handle'
import { hasUnsavedWork } from '../../../unsaved/trackWork'

/**
 * Commits the user's input when the page is closed or moves to the background. This runs before other listeners, so
 * that valid input is already being saved and stored by then. The browser asks before unsaved changes are lost.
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
        if (!isValid() || hasUnsavedWork()) event.preventDefault()
      },
      options,
    ),
  )
}
