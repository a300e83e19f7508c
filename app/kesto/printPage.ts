import type CorvaneMap from 'corvane/map'
import pictureOf from 'corvane/map/pictureOf'
import type Handle from 'toolkit/Handle'
import { handles, listen } from 'toolkit/Handle'
import make from 'toolkit/make'
import topic from 'toolkit/topic'
import type PrintedLegend from './PrintedLegend'
import './css/print.css'

/** Milliseconds from the map to its legend for the printer, which has no part in how the page begins. */
const patience = 5000

/** Has the browser print the map with its title, its sources and its legend, in the place of the page. */
export default function followPrinting(look: () => { title?: string; map?: CorvaneMap }): Handle {
  let sheet: HTMLElement | undefined
  let legend: PrintedLegend | undefined
  let timer = 0
  const clear = () => sheet?.remove()
  const makeLegend = async () => {
    try {
      const { default: PrintedLegend } = await import('./PrintedLegend')
      const { map } = look()
      legend?.destroy()
      legend = map && new PrintedLegend(map)
    } catch (error) {
      console.error('The map would be printed without its legend.', error)
    }
  }
  const prepare = () => {
    clearTimeout(timer)
    legend?.destroy()
    legend = undefined
    timer = window.setTimeout(makeLegend, patience)
  }
  return handles(
    topic.subscribe('mapLoaded', prepare),
    topic.subscribe('mapChanged', prepare),
    listen(window, 'beforeprint', () => {
      const { title = '', map } = look()
      clear()
      if (!map?.loaded) return
      sheet = make('div', 'kesto-print')
      const sources = map.root.querySelector('.corvane-attribution')?.textContent ?? ''
      sheet.append(
        make('h1', '', { textContent: title }),
        flat(pictureOf(map)),
        make('p', '', { textContent: sources }),
        ...legendsOnPage(),
      )
      if (!sheet.querySelector('.corvaneLegend')) sheet.append(legend?.draw() ?? '')
      // The next sheet may have what this one lacks.
      if (!legend) void makeLegend()
      document.body.append(sheet)
    }),
    listen(window, 'afterprint', clear),
    { remove: clear },
  )
}

/** Those that a panel shows are set up for this map. */
function legendsOnPage(): Node[] {
  return [...document.querySelectorAll('.corvaneLegend')]
    .filter((legend) => legend.getClientRects().length)
    .map((legend) => legend.cloneNode(true))
}

/** Browsers repeat on paper how a canvas was drawn, a little too small; of a single picture they print that. */
function flat(drawn: HTMLCanvasElement): HTMLCanvasElement {
  const { width, height } = drawn
  const sheet = new OffscreenCanvas(width, height)
  sheet.getContext('2d')!.drawImage(drawn, 0, 0)
  const picture = Object.assign(make('canvas'), { width, height })
  picture.getContext('bitmaprenderer')!.transferFromImageBitmap(sheet.transferToImageBitmap())
  return picture
}
