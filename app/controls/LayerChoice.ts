import FeatureLayer from 'corvane/layers/FeatureLayer'
import CorvaneMap from 'corvane/map'
import LayerChoice from 'kesto/controls/LayerChoice'
import type { Section } from '../controls'

/** A map with layers of these names. */
function makeMap(...names: string[]): CorvaneMap {
  const map = new CorvaneMap(document.createElement('div'))
  map.loadNow()
  const operationalLayers = names.map((title, index) => {
    const layerDefinition = { geometryType: 'corvaneGeometryPoint' as const, fields: [] }
    const layerObject = new FeatureLayer({ layerDefinition }, { id: `layer${index}` })
    map.addLayer(layerObject)
    return { id: layerObject.id, title, layerObject }
  })
  map.itemInfo = { item: {}, itemData: { operationalLayers } }
  return map
}

export default ((show) => {
  const size = { width: 300 }
  const label = 'Layer'
  const map = makeMap('Parks', 'Streets', 'All that was reported by citizens in the last hundred years')
  show('the first layer selected', new LayerChoice({ map, label }), size)
  show('another layer selected', new LayerChoice({ map, label }), size).setValue('layer1')
  show('with an option for all layers', new LayerChoice({ map, label, none: 'All layers' }), size)
  show('no layers', new LayerChoice({ map: makeMap(), label }), size)
  const pending = () => new Promise<never>(() => {})
  show('loading', new LayerChoice({ map, label, layersOf: pending }), size)
}) satisfies Section
