import type { Coordinate } from 'ol/coordinate'
import type LineString from 'ol/geom/LineString'
import Draw from 'ol/interaction/Draw'
import VectorLayer from 'ol/layer/Vector'
import type MapBrowserEvent from 'ol/MapBrowserEvent'
import Overlay, { type Options } from 'ol/Overlay'
import VectorSource from 'ol/source/Vector'
import Circle from 'ol/style/Circle'
import Fill from 'ol/style/Fill'
import Stroke from 'ol/style/Stroke'
import Style from 'ol/style/Style'
import { formatLength } from './formatLength'
import MapButton from './MapButton'
import map from './map'
import iconUrl from './measure-control.png'
import { showAt } from './popups'

export let measuring = false
/** The line that is being drawn. */
let sketch: LineString | undefined
let helpTooltip: Overlay | undefined
let measureTooltip: Overlay | undefined

const lightFill = new Fill({ color: 'rgba(255, 255, 255, 0.2)' })
const measureLayer = new VectorLayer({
  source: new VectorSource(),
  style: new Style({
    fill: lightFill,
    stroke: new Stroke({ color: '#ffcc33', width: 3 }),
    image: new Circle({ radius: 7, fill: new Fill({ color: '#ffcc33' }) }),
  }),
})
map.addLayer(measureLayer)
const draw = addInteraction()

export const measureControl = new MapButton('measure-control', 'Measure a distance', iconUrl, () => {
  measuring = !measuring
  if (measuring) {
    showAt()
    map.addInteraction(draw)
    createHelpTooltip()
    createMeasureTooltip()
  } else {
    map.removeInteraction(draw)
    for (const tooltip of [helpTooltip, measureTooltip]) if (tooltip) map.removeOverlay(tooltip)
  }
  return measuring
})

export function onMeasureMove({ dragging, coordinate }: MapBrowserEvent): void {
  if (measuring && !dragging) showHelp(coordinate)
}

/** Adds a corner when the user presses Enter. A second one at the same location ends the line. */
export function drawAt(point: Coordinate): void {
  const corners = sketch?.getCoordinates() ?? []
  const isLastCorner = corners.at(-1)?.every((value, i) => Math.abs(value - point[i]!) < 1e-6)
  if (!isLastCorner) draw.appendCoordinates([point])
  else if (corners.length > 2) draw.finishDrawing()
}

export function cancelLine(): void {
  draw.abortDrawing()
}

function addInteraction(): Draw {
  const interaction = new Draw({
    source: measureLayer.getSource()!,
    type: 'LineString',
    // Don't open a pop-up when a click adds a corner.
    stopClick: true,
    style: new Style({
      fill: lightFill,
      stroke: new Stroke({ color: 'rgba(0, 0, 0, 0.5)', lineDash: [10, 10], width: 2 }),
      image: new Circle({ radius: 5, stroke: new Stroke({ color: 'rgba(0, 0, 0, 0.7)' }), fill: lightFill }),
    }),
  })
  interaction.on('drawstart', ({ feature }) => {
    sketch = feature.getGeometry() as LineString
    sketch.on('change', showLength)
    showLength()
  })
  interaction.on('drawend', () => {
    measureTooltip!.getElement()!.className = 'tooltip tooltip-static'
    measureTooltip!.setOffset([0, -7])
    measureTooltip = undefined
    endSketch()
    createMeasureTooltip()
  })
  interaction.on('drawabort', () => {
    endSketch()
    measureTooltip?.setPosition(undefined)
  })
  return interaction
}

function endSketch(): void {
  const last = sketch?.getLastCoordinate()
  sketch?.un('change', showLength)
  sketch = undefined
  // The next click starts another line. Say so now, because the pointer may not move before that.
  if (last) showHelp(last)
}

function showLength(): void {
  const last = sketch!.getLastCoordinate()
  measureTooltip!.getElement()!.textContent = formatLength(sketch!)
  measureTooltip!.setPosition(last)
  showHelp(last)
}

function showHelp(point: Coordinate): void {
  const element = helpTooltip!.getElement()!
  const text = sketch ? 'Click to continue drawing the line' : 'Click to start drawing'
  // Setting the same text again would update the layout with every move.
  if (element.textContent !== text) element.textContent = text
  helpTooltip!.setPosition(point)
  const available = map.getSize()![0]! - map.getPixelFromCoordinate(point)[0]!
  const fits = element.offsetWidth + 15 <= available
  helpTooltip!.setPositioning(fits ? 'center-left' : 'center-right')
  helpTooltip!.setOffset([fits ? 15 : -15, 0])
}

function createHelpTooltip(): void {
  helpTooltip = createTooltip('tooltip hidden')
  // Start at the center of the map, because touch and keyboard users have no pointer.
  showHelp(map.getView().getCenter()!)
}

function createMeasureTooltip(): void {
  measureTooltip = createTooltip('tooltip tooltip-measure', {
    offset: [0, -15],
    positioning: 'bottom-center',
  })
}

function createTooltip(className: string, options?: Options): Overlay {
  const element = Object.assign(document.createElement('div'), { className })
  const overlay = new Overlay({ element, stopEvent: false, ...options })
  map.addOverlay(overlay)
  return overlay
}
