import type CorvaneMap from 'corvane/map'
import pictureOf from 'corvane/map/pictureOf'
import type Handle from 'toolkit/Handle'
import { handles, listen } from 'toolkit/Handle'
import make from 'toolkit/make'
import topic from 'toolkit/topic'
import type PrintedLegend from './PrintedLegend'
import './css/print.css'

/**
 * Milliseconds to wait after the map has loaded before preparing its printed legend, which isn't needed at the start.
 */
const patience = 5000

/** When the browser prints, this replaces the page with the map, its title, attribution, and legend. */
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
      console.error('The legend for printing could not be created.', error)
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
      // It is too late for this printout, but the next one will have a legend.
      if (!legend) void makeLegend()
      document.body.append(sheet)
    }),
    listen(window, 'afterprint', clear),
    { remove: clear },
  )
}

/** Copies of the legends in open panels. They replace the default legend, because they are set up for this map. */
function legendsOnPage(): Node[] {
  return [...document.querySelectorAll('.corvaneLegend')]
    .filter((legend) => legend.getClientRects().length)
    .map((legend) => legend.cloneNode(true))
}

/**
 * Copies a canvas as a single image. Otherwise, browsers print it by repeating how it was drawn, slightly too small.
 */
function flat(drawn: HTMLCanvasElement): HTMLCanvasElement {
  const { width, height } = drawn
  const sheet = new OffscreenCanvas(width, height)
  sheet.getContext('2d')!.drawImage(drawn, 0, 0)
  const picture = Object.assign(make('canvas'), { width, height })
  picture.getContext('bitmaprenderer')!.transferFromImageBitmap(sheet.transferToImageBitmap())
  return picture
}
