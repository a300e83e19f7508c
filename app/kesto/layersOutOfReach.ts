import type CorvaneMap from 'corvane/map'
import type { OperationalLayerEntry, WebMapJSON } from 'corvane/orlune/webMap/WebMap'
import tellFailure from './utils/tellFailure'

/** The web map's layers that can't be shown now, since their services don't answer. */
export default function layersOutOfReach(map: CorvaneMap): OperationalLayerEntry[] {
  const { operationalLayers = [] } = (map.itemInfo?.itemData ?? {}) as WebMapJSON
  return operationalLayers.filter(
    ({ id = '', featureCollection }) => !featureCollection && !map.getLayer(id)?.loaded,
  )
}

/** Says which layers a list lacks. */
export function tellOutOfReach(node: HTMLElement, layers: OperationalLayerEntry[]): void {
  const names = layers.map(({ title, id }) => title || id).join(', ')
  tellFailure(node, names && `${kestoNls.layerChooserFromMap.failed} ${names}`)
}
