import FeaturelayerChooserFromMap from 'kesto/controls/FeaturelayerChooserFromMap'
import LayerChooserFromMap from 'kesto/controls/LayerChooserFromMap'
import LayerChooserFromMapWithDropbox from 'kesto/controls/LayerChooserFromMapWithDropbox'
import QueryableLayerChooserFromMap from 'kesto/controls/QueryableLayerChooserFromMap'
import type { Section } from '../controls'
import openMap from './maps/openMap'

export default (async (show) => {
  const size = { width: 320 }
  const [createMapResponse, everyKind] = await Promise.all([openMap('planning'), openMap('every-kind')])
  show('feature layers', new FeaturelayerChooserFromMap({ createMapResponse }), size)
  const tableOptions = { showTable: true, showLayerFromFeatureSet: true, multiple: true }
  show(
    'several layers and tables',
    new FeaturelayerChooserFromMap({ createMapResponse, ...tableOptions }),
    size,
  )
  show(
    'layers that support queries',
    new QueryableLayerChooserFromMap({ createMapResponse: everyKind }),
    size,
  )
  show('any layer', new LayerChooserFromMap({ createMapResponse: everyKind }), size)
  const layerChooser = new FeaturelayerChooserFromMap({ createMapResponse, types: ['polygon'] })
  show('in a drop-down box', new LayerChooserFromMapWithDropbox({ layerChooser }), {
    width: 320,
    height: 320,
  })
}) satisfies Section
