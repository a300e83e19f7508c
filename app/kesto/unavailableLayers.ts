import type CorvaneMap from 'corvane/map'
import type { OperationalLayerEntry, WebMapJSON } from 'corvane/orlune/webMap/WebMap'
import showFailure from './utils/showFailure'

/** The web map's layers that can't be shown now, since their services don't answer. */
export default function unavailableLayers(map: CorvaneMap): OperationalLayerEntry[] {
  const { operationalLayers = [] } = (map.itemInfo?.itemData ?? {}) as WebMapJSON
  return operationalLayers.filter(
    ({ id = '', featureCollection }) => !featureCollection && !map.getLayer(id)?.loaded,
  )
}

/** Says which layers a list lacks. */
export function showUnavailableLayers(node: HTMLElement, layers: OperationalLayerEntry[]): void {
  const names = layers.map(({ title, id }) => title || id).join(', ')
  showFailure(node, names && `${kestoNls.layerChooserFromMap.failed} ${names}`)
}
