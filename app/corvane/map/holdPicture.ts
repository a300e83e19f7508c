import EngineLayer from 'ol/layer/Layer'
import type Layer from '../layers/layer'
import type CorvaneMap from '../map'
import pictureOf from './pictureOf'

/** Milliseconds after which the snapshot is removed, even if layers are still loading. */
const patience = 10_000

/**
 * Puts a snapshot of some layers below all others, so that they can be removed without leaving a blank. It moves with
 * the map, and disappears once everything else is drawn.
 */
export default function holdPicture(map: CorvaneMap, layers: Layer[]): void {
  const { engineMap } = map
  const [width, height] = engineMap.getSize() ?? [0, 0]
  const from = engineMap.getCoordinateFromPixel([0, 0])
  const to = engineMap.getCoordinateFromPixel([width!, height!])
  // A hidden map has nothing to show.
  if (!width || !height || !from || !to) return

  const picture = pictureOf(
    map,
    layers.map((layer) => layer.getNode()),
  )
  Object.assign(picture.style, { position: 'absolute', top: '0', left: '0', transformOrigin: '0 0' })

  const box = document.createElement('div')
  Object.assign(box.style, { position: 'absolute', inset: '0' })
  box.append(picture)
  const held = new EngineLayer({
    zIndex: -1,
    render: () => {
      const [left, top] = engineMap.getPixelFromCoordinate(from) as [number, number]
      const [right, bottom] = engineMap.getPixelFromCoordinate(to) as [number, number]
      const [x, y] = [(right - left) / picture.width, (bottom - top) / picture.height]
      picture.style.transform = `matrix(${x}, 0, 0, ${y}, ${left}, ${top})`
      return box
    },
  })
  engineMap.addLayer(held)
  const remove = () => {
    clearTimeout(timer)
    engineMap.removeLayer(held)
  }
  const timer = setTimeout(remove, patience)
  // The layers that replace the old ones are part of the rendering only from the next frame on.
  engineMap.once('postrender', () => engineMap.once('rendercomplete', remove))
}
