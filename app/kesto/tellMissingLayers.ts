import { needsToken } from 'corvane/io/ServiceError'
import type CorvaneMap from 'corvane/map'
import type { LayerFailure } from 'corvane/orlune/utils'
import { loadingTexts } from 'toolkit/Loading'
import make from 'toolkit/make'

/** Says on the map that it lacks layers, until they come or the user has read it. */
export default function tellMissingLayers(map: CorvaneMap, failures: LayerFailure[]): void {
  // Who isn't signed in knows why.
  const missing = () => failures.filter(({ error }) => !needsToken(error))
  if (!missing().length) return
  const note = make('div', 'kesto-missing-layers', { role: 'status' })
  const names = make('small')
  const again = make('button', '', { type: 'button', textContent: loadingTexts.tryAgain })
  again.onclick = () => location.reload()
  const close = make('button', '', { type: 'button', textContent: '×', ariaLabel: kestoNls.panel.close })
  close.onclick = () => note.remove()
  const text = make('div', '', { textContent: kestoNls.layerChooserFromMap.failed })
  text.append(names)
  note.append(text, again, close)
  const update = () => {
    names.textContent = missing()
      .map(({ id, title }) => title || id)
      .join(', ')
    if (!names.textContent) note.remove()
  }
  update()
  map.on('layer-add', update)
  map.root.append(note)
}
