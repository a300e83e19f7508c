import type CorvaneMap from 'corvane/map'
import takeSnapshot from 'corvane/map/takeSnapshot'
import type Handle from 'toolkit/Handle'
import { handles, listen } from 'toolkit/Handle'
import make from 'toolkit/make'
import topic from 'toolkit/topic'
import type PrintedLegend from './PrintedLegend'
import './css/print.css'

/**
 * Milliseconds to wait after the map has loaded before preparing its printed legend, which isn't needed at the start.
 */
const delay = 5000

/** When the browser prints, this replaces the page with the map, its title, attribution, and legend. */
export default function preparePrinting(getPage: () => { title?: string; map?: CorvaneMap }): Handle {
  let printout: HTMLElement | undefined
  let legend: PrintedLegend | undefined
  let timer = 0
  const clear = () => printout?.remove()
  const makeLegend = async () => {
    try {
      const { default: PrintedLegend } = await import('./PrintedLegend')
      const { map } = getPage()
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
    timer = window.setTimeout(makeLegend, delay)
  }
  return handles(
    topic.subscribe('mapLoaded', prepare),
    topic.subscribe('mapChanged', prepare),
    listen(window, 'beforeprint', () => {
      const { title = '', map } = getPage()
      clear()
      if (!map?.loaded) return
      printout = make('div', 'kesto-print')
      const attribution = map.root.querySelector('.corvane-attribution')?.textContent ?? ''
      printout.append(
        make('h1', '', { textContent: title }),
        flattenCanvas(takeSnapshot(map)),
        make('p', '', { textContent: attribution }),
        ...legendsOnPage(),
      )
      if (!printout.querySelector('.corvaneLegend')) printout.append(legend?.draw() ?? '')
      // It is too late for this printout, but the next one will have a legend.
      if (!legend) void makeLegend()
      document.body.append(printout)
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
function flattenCanvas(canvas: HTMLCanvasElement): HTMLCanvasElement {
  const { width, height } = canvas
  const buffer = new OffscreenCanvas(width, height)
  buffer.getContext('2d')!.drawImage(canvas, 0, 0)
  const image = Object.assign(make('canvas'), { width, height })
  image.getContext('bitmaprenderer')!.transferFromImageBitmap(buffer.transferToImageBitmap())
  return image
}
