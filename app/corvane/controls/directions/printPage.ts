import { listen } from 'toolkit/Handle'
import make from 'toolkit/make'
import withTimeout from 'toolkit/withTimeout'
import listStyle from '../../css/DirectionsPrint.css?inline'
import type Extent from '../../geometry/Extent'
import { moveToMainWorld } from '../../geometry/worlds'
import type CorvaneMap from '../../map'
import takeSnapshot from '../../map/takeSnapshot'
import jsapi from '../../nls/jsapi'
import PrintParameters from '../../tasks/PrintParameters'
import PrintTask from '../../tasks/PrintTask'
import PrintTemplate from '../../tasks/PrintTemplate'
import createManeuverIcon from './createManeuverIcon'
import { createNumberedText, type Itinerary } from './DirectionsList'
import logo from './images/print-logo.png'
import { joinWithDots } from './measures'

const texts = jsapi.widgets.directions

/** Timeouts in milliseconds: for the map to draw the whole route, and for a service to print it. */
const timeouts = { page: 8000, service: 20_000 }

/** Fills a window with directions to print, and leaves room for the map. */
export default function writePrintPage(page: Window, itinerary: Itinerary, theme: string): void {
  const { document: printDocument } = page
  const { documentElement: root, head, body } = printDocument
  root.lang = 'en'
  root.className = theme
  root.dir = getComputedStyle(document.body).direction
  printDocument.title = itinerary.routeName
  head.replaceChildren(make('meta'), make('title', '', { textContent: itinerary.routeName }))
  head.firstElementChild!.setAttribute('charset', 'utf-8')
  head.append(make('style', '', { textContent: listStyle }))
  body.className = 'corvanePrintPage'

  const createButton = (className: string, text: string, onClick: () => void) => {
    const node = make('button', className, { type: 'button', title: text, textContent: text })
    listen(node, 'click', onClick)
    return node
  }
  const printButton = createButton('corvanePrintButton', texts.print, () => page.print())
  printButton.id = 'printButton'
  const bar = make('div', 'corvanePrintBar')
  bar.append(
    createButton('corvaneCloseButton', jsapi.common.close, () => page.close()),
    printButton,
  )

  const header = make('div', 'corvanePrintHeader')
  const printedNotes = make('div', '', { id: 'print_helper' })
  const notes = make('textarea', 'corvanePrintNotes', { id: 'print_area', placeholder: texts.printNotes })
  notes.ariaLabel = texts.printNotes
  listen(notes, 'input', () => (printedNotes.textContent = notes.value))
  header.append(
    make('img', 'corvanePrintLogo', { src: new URL(logo, document.baseURI).href, alt: '' }),
    make('h1', 'corvanePrintName', { textContent: itinerary.routeName }),
    make('div', 'corvanePrintLength', {
      textContent: joinWithDots(itinerary.totalLength, itinerary.totalTime),
    }),
    make('div', 'corvanePrintMap corvanePrintWait', { id: 'divMap' }),
    printedNotes,
    notes,
  )
  const directions = make('div', 'corvanePrintDirections')
  directions.append(createTable(itinerary))
  const footer = make('div', 'corvanePrintFooter')
  footer.append(make('p', '', { textContent: texts.printDisclaimer }))
  const main = make('div', 'corvanePrintMain')
  main.append(header, directions, footer)
  body.replaceChildren(bar, main)
}

interface MapImageOptions {
  map: CorvaneMap
  /** The extent of the whole route. */
  extent?: Extent | null
  printTaskUrl?: string | null
}

/** Adds the map to the page: printed by a service, or else as it looks now. */
export async function addMapImage(page: Window, options: MapImageOptions): Promise<void> {
  const { map, printTaskUrl } = options
  const image = (printTaskUrl && (await printMap(options, printTaskUrl))) || (await captureMap(map))
  const container = page.document.getElementById('divMap')
  if (!container) return
  container.classList.remove('corvanePrintWait')
  container.classList.add('corvanePageBreak')
  image.className = 'corvanePrintMapImg'
  container.replaceChildren(image)
}

/** Null if the service fails or takes too long. */
async function printMap({ map, extent }: MapImageOptions, url: string): Promise<HTMLImageElement | null> {
  const template = Object.assign(new PrintTemplate(), {
    exportOptions: { width: 670, height: 750, dpi: 96 },
    preserveScale: false,
    showAttribution: false,
  })
  const parameters = { map, template, outSpatialReference: map.spatialReference }
  const task = new PrintTask(url)
  // The printed map is taller than wide, so it needs its own extent.
  task.definitionTransforms.push((definition) => {
    if (extent && (extent.getWidth() || extent.getHeight()))
      definition.mapOptions.extent = moveToMainWorld(extent.expand(1.3)).toJson()
    return definition
  })
  const request = task.execute(Object.assign(new PrintParameters(), parameters))
  try {
    const file = await withTimeout(timeouts.service, request)
    const image = make('img', '', { src: file.url ?? '', alt: jsapi.map.title })
    await withTimeout(timeouts.service, image.decode())
    return image
  } catch (error) {
    request.cancel()
    console.warn('Error while calling print service:\n', error)
    return null
  }
}

async function captureMap(map: CorvaneMap): Promise<HTMLElement> {
  await waitUntilDrawn(map)
  const snapshot = takeSnapshot(map)
  try {
    return make('img', '', { src: snapshot.toDataURL(), alt: jsapi.map.title })
  } catch {
    // Images from other hosts can be shown, but not read.
    return snapshot
  }
}

/** Layers take a moment to request data for a new view, and some do it again. */
async function waitUntilDrawn(map: CorvaneMap): Promise<void> {
  const deadline = Date.now() + timeouts.page
  do await new Promise((resolve) => setTimeout(resolve, 400))
  while (map.updating && Date.now() < deadline)
}

function createTable(itinerary: Itinerary): HTMLTableElement {
  const { steps, getLabel, getLength, getTime } = itinerary
  const table = make('table')
  for (const [index, step] of steps.entries()) {
    const row = table.insertRow()
    if (index === steps.length - 1) row.className = 'corvaneDMTStopLast'
    const addCell = (className: string) => Object.assign(row.insertCell(), { className })
    const iconCell = addCell('corvaneRouteIconColumn')
    const textCell = addCell('corvaneRouteTextColumn')
    const lengthCell = addCell('corvaneRouteTextColumn')
    const label = getLabel(step)
    iconCell.append(
      label
        ? make('div', 'corvanePrintStopLabel', { textContent: label })
        : (createManeuverIcon(step.graphic.attributes['maneuverType']) ?? ''),
    )
    textCell.append(...createNumberedText(step, index))
    const measures = joinWithDots(getLength(step), getTime(step))
    lengthCell.append(make('div', 'corvaneRouteLength', { textContent: measures }))
  }
  return table
}
