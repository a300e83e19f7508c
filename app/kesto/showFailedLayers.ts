import { needsToken } from 'corvane/io/ServiceError'
import type CorvaneMap from 'corvane/map'
import type { LayerFailure } from 'corvane/orlune/utils'
import { loadingTexts } from 'toolkit/Loading'
import make from 'toolkit/make'
import withTimeout from 'toolkit/withTimeout'

/** Milliseconds after which the button can be pressed again. */
const timeout = 15_000

/** Shows on the map which layers are missing, until they have loaded or the user closes the note. */
export default function showFailedLayers(map: CorvaneMap, failures: LayerFailure[]): void {
  // Leave out layers that need a sign-in: users who aren't signed in know why those are missing.
  const getMissingLayers = () => failures.filter(({ error }) => !needsToken(error))
  const note = make('div', 'kesto-missing-layers', { role: 'status' })
  const namesNode = make('small')
  const { loading, tryAgain } = loadingTexts
  const retryButton = make('button', '', { type: 'button', textContent: tryAgain })
  retryButton.onclick = async () => {
    if (retryButton.textContent === loading) return
    retryButton.textContent = loading
    await Promise.allSettled(getMissingLayers().map((failure) => withTimeout(timeout, failure.tryAgain())))
    retryButton.textContent = tryAgain
  }
  const closeButton = make('button', '', {
    type: 'button',
    textContent: '×',
    ariaLabel: kestoNls.panel.close,
  })
  closeButton.onclick = () => {
    subscription.remove()
    note.remove()
  }
  const text = make('div', '', { textContent: kestoNls.layerChooserFromMap.failed })
  text.append(namesNode)
  note.append(text, retryButton, closeButton)
  const update = () => {
    namesNode.textContent = getMissingLayers()
      .map(({ id, title }) => title || id)
      .join(', ')
    if (namesNode.textContent) {
      if (!note.isConnected) map.root.append(note)
      return
    }
    const hadFocus = note.contains(document.activeElement)
    note.remove()
    if (hadFocus) map.surface.focus({ preventScroll: true })
  }
  const subscription = map.on('missing-layers-change', update)
  update()
}
