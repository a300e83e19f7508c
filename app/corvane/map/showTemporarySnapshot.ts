import EngineLayer from 'ol/layer/Layer'
import type Layer from '../layers/layer'
import type CorvaneMap from '../map'
import takeSnapshot from './takeSnapshot'

/** Milliseconds after which the snapshot is removed, even if layers are still loading. */
const timeout = 10_000

/**
 * Puts a snapshot of some layers below all others, so that they can be removed without leaving a blank. It moves with
 * the map, and disappears once everything else is drawn.
 */
export default function showTemporarySnapshot(map: CorvaneMap, layers: Layer[]): void {
  const { engineMap } = map
  const [width, height] = engineMap.getSize() ?? [0, 0]
  const topLeft = engineMap.getCoordinateFromPixel([0, 0])
  const bottomRight = engineMap.getCoordinateFromPixel([width!, height!])
  // A hidden map has nothing to show.
  if (!width || !height || !topLeft || !bottomRight) return

  const snapshot = takeSnapshot(
    map,
    layers.map((layer) => layer.getNode()),
  )
  Object.assign(snapshot.style, { position: 'absolute', top: '0', left: '0', transformOrigin: '0 0' })

  const container = document.createElement('div')
  Object.assign(container.style, { position: 'absolute', inset: '0' })
  container.append(snapshot)
  const snapshotLayer = new EngineLayer({
    zIndex: -1,
    render: () => {
      const [left, top] = engineMap.getPixelFromCoordinate(topLeft) as [number, number]
      const [right, bottom] = engineMap.getPixelFromCoordinate(bottomRight) as [number, number]
      const [scaleX, scaleY] = [(right - left) / snapshot.width, (bottom - top) / snapshot.height]
      snapshot.style.transform = `matrix(${scaleX}, 0, 0, ${scaleY}, ${left}, ${top})`
      return container
    },
  })
  engineMap.addLayer(snapshotLayer)
  const remove = () => {
    clearTimeout(timer)
    engineMap.removeLayer(snapshotLayer)
  }
  const timer = setTimeout(remove, timeout)
  // The layers that replace the old ones are part of the rendering only from the next frame on.
  engineMap.once('postrender', () => engineMap.once('rendercomplete', remove))
}
