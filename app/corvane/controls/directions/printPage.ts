import { listen } from 'toolkit/Handle'
import make from 'toolkit/make'
import withTimeout from 'toolkit/withTimeout'
import listStyle from '../../css/DirectionsPrint.css?inline'
import type Extent from '../../geometry/Extent'
import { inOneWorld } from '../../geometry/worlds'
import type CorvaneMap from '../../map'
import pictureOf from '../../map/pictureOf'
import jsapi from '../../nls/jsapi'
import PrintParameters from '../../tasks/PrintParameters'
import PrintTask from '../../tasks/PrintTask'
import PrintTemplate from '../../tasks/PrintTemplate'
import { type Itinerary, numberedText } from './DirectionsList'
import logo from './images/print-logo.png'
import maneuverIcon from './maneuverIcon'
import { together } from './measures'

const texts = jsapi.widgets.directions

/** Timeouts in milliseconds: for the map to draw the whole route, and for a service to print it. */
const patience = { page: 8000, service: 20_000 }

/** Fills a window with directions to print, and leaves room for the map. */
export default function writePrintPage(page: Window, itinerary: Itinerary, theme: string): void {
  const { document: sheet } = page
  const { documentElement: root, head, body } = sheet
  root.lang = 'en'
  root.className = theme
  root.dir = getComputedStyle(document.body).direction
  sheet.title = itinerary.routeName
  head.replaceChildren(make('meta'), make('title', '', { textContent: itinerary.routeName }))
  head.firstElementChild!.setAttribute('charset', 'utf-8')
  head.append(make('style', '', { textContent: listStyle }))
  body.className = 'corvanePrintPage'

  const button = (className: string, text: string, press: () => void) => {
    const made = make('button', className, { type: 'button', title: text, textContent: text })
    listen(made, 'click', press)
    return made
  }
  const print = button('corvanePrintButton', texts.print, () => page.print())
  print.id = 'printButton'
  const bar = make('div', 'corvanePrintBar')
  bar.append(
    button('corvaneCloseButton', jsapi.common.close, () => page.close()),
    print,
  )

  const header = make('div', 'corvanePrintHeader')
  const written = make('div', '', { id: 'print_helper' })
  const notes = make('textarea', 'corvanePrintNotes', { id: 'print_area', placeholder: texts.printNotes })
  notes.ariaLabel = texts.printNotes
  listen(notes, 'input', () => (written.textContent = notes.value))
  header.append(
    make('img', 'corvanePrintLogo', { src: new URL(logo, document.baseURI).href, alt: '' }),
    make('h1', 'corvanePrintName', { textContent: itinerary.routeName }),
    make('div', 'corvanePrintLength', {
      textContent: together(itinerary.totalLength, itinerary.totalTime),
    }),
    make('div', 'corvanePrintMap corvanePrintWait', { id: 'divMap' }),
    written,
    notes,
  )
  const directions = make('div', 'corvanePrintDirections')
  directions.append(tableOf(itinerary))
  const footer = make('div', 'corvanePrintFooter')
  footer.append(make('p', '', { textContent: texts.printDisclaimer }))
  const main = make('div', 'corvanePrintMain')
  main.append(header, directions, footer)
  body.replaceChildren(bar, main)
}

interface MapPicture {
  map: CorvaneMap
  /** The extent of the whole route. */
  extent?: Extent | null
  printTaskUrl?: string | null
}

/** Adds the map to the page: printed by a service, or else as it looks now. */
export async function addMapPicture(page: Window, wish: MapPicture): Promise<void> {
  const { map, printTaskUrl } = wish
  const picture = (printTaskUrl && (await printed(wish, printTaskUrl))) || (await pictureOfPage(map))
  const place = page.document.getElementById('divMap')
  if (!place) return
  place.classList.remove('corvanePrintWait')
  place.classList.add('corvanePageBreak')
  picture.className = 'corvanePrintMapImg'
  place.replaceChildren(picture)
}

/** Null if the service fails or takes too long. */
async function printed({ map, extent }: MapPicture, url: string): Promise<HTMLImageElement | null> {
  const template = Object.assign(new PrintTemplate(), {
    exportOptions: { width: 670, height: 750, dpi: 96 },
    preserveScale: false,
    showAttribution: false,
  })
  const wish = { map, template, outSpatialReference: map.spatialReference }
  const task = new PrintTask(url)
  // The printed map is taller than wide, so it needs its own extent.
  task.afterDefinition.push((definition) => {
    if (extent && (extent.getWidth() || extent.getHeight()))
      definition.mapOptions.extent = inOneWorld(extent.expand(1.3)).toJson()
    return definition
  })
  const print = task.execute(Object.assign(new PrintParameters(), wish))
  try {
    const file = await withTimeout(patience.service, print)
    const image = make('img', '', { src: file.url ?? '', alt: jsapi.map.title })
    await withTimeout(patience.service, image.decode())
    return image
  } catch (error) {
    print.cancel()
    console.warn('Error while calling print service:\n', error)
    return null
  }
}

async function pictureOfPage(map: CorvaneMap): Promise<HTMLElement> {
  await drawn(map)
  const picture = pictureOf(map)
  try {
    return make('img', '', { src: picture.toDataURL(), alt: jsapi.map.title })
  } catch {
    // Images from other hosts can be shown, but not read.
    return picture
  }
}

/** Layers take a moment to request data for a new view, and some do it again. */
async function drawn(map: CorvaneMap): Promise<void> {
  const end = Date.now() + patience.page
  do await new Promise((resolve) => setTimeout(resolve, 400))
  while (map.updating && Date.now() < end)
}

function tableOf(itinerary: Itinerary): HTMLTableElement {
  const { steps, labelOf, lengthOf, timeOf } = itinerary
  const table = make('table')
  for (const [index, step] of steps.entries()) {
    const row = table.insertRow()
    if (index === steps.length - 1) row.className = 'corvaneDMTStopLast'
    const cell = (className: string) => Object.assign(row.insertCell(), { className })
    const icon = cell('corvaneRouteIconColumn')
    const text = cell('corvaneRouteTextColumn')
    const length = cell('corvaneRouteTextColumn')
    const label = labelOf(step)
    icon.append(
      label
        ? make('div', 'corvanePrintStopLabel', { textContent: label })
        : (maneuverIcon(step.graphic.attributes['maneuverType']) ?? ''),
    )
    text.append(...numberedText(step, index))
    const size = together(lengthOf(step), timeOf(step))
    length.append(make('div', 'corvaneRouteLength', { textContent: size }))
  }
  return table
}
