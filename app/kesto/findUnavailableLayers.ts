import type CorvaneMap from 'corvane/map'
import type { OperationalLayerEntry, WebMapJSON } from 'corvane/orlune/webMap/WebMap'
import showFailure from './utils/showFailure'

/** The web map's layers that can't be shown now because their services don't respond. */
export default function findUnavailableLayers(map: CorvaneMap): OperationalLayerEntry[] {
  const { operationalLayers = [] } = (map.itemInfo?.itemData ?? {}) as WebMapJSON
  return operationalLayers.filter(
    ({ id = '', featureCollection }) => !featureCollection && !map.getLayer(id)?.loaded,
  )
}

/** Shows which layers are missing from a list. */
export function showUnavailableLayers(node: HTMLElement, layers: OperationalLayerEntry[]): void {
  const names = layers.map(({ title, id }) => title || id).join(', ')
  showFailure(node, names && `${kestoNls.layerChooserFromMap.failed} ${names}`)
}
