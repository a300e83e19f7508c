import type CorvaneMap from 'corvane/map'
import pictureOf from 'corvane/map/pictureOf'
import type Handle from 'toolkit/Handle'
import { handles, listen } from 'toolkit/Handle'
import make from 'toolkit/make'
import './css/print.css'

/** Has the browser print the map with its title, its sources and the open legend, in the place of the page. */
export default function followPrinting(look: () => { title?: string; map?: CorvaneMap }): Handle {
  let sheet: HTMLElement | undefined
  const clear = () => sheet?.remove()
  return handles(
    listen(window, 'beforeprint', () => {
      const { title = '', map } = look()
      clear()
      if (!map?.loaded) return
      sheet = make('div', 'kesto-print')
      const sources = map.root.querySelector('.corvane-attribution')?.textContent ?? ''
      sheet.append(
        make('h1', '', { textContent: title }),
        pictureOf(map),
        make('p', '', { textContent: sources }),
      )
      for (const legend of document.querySelectorAll('.corvaneLegendLeft, .corvaneLegendRight'))
        if (legend.getClientRects().length) sheet.append(legend.cloneNode(true))
      document.body.append(sheet)
    }),
    listen(window, 'afterprint', clear),
    { remove: clear },
  )
}
