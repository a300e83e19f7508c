import FeatureLayer from 'corvane/layers/FeatureLayer'
import SingleFilter from 'kesto/controls/SingleFilter'
import make from 'toolkit/make'
import showMarkup from 'toolkit/showMarkup'
import { escapeHTML } from 'toolkit/template'
import type { Section } from '../controls'

const trees = [
  { KIND: 'Oak', HEIGHT: 21.5, PLANTED: Date.UTC(1925, 3, 2) },
  { KIND: 'Elm', HEIGHT: 9, PLANTED: Date.UTC(1998, 10, 12) },
  { KIND: 'Lime', HEIGHT: 14, PLANTED: Date.UTC(1961, 2, 28) },
]
const layer = {
  layerDefinition: {
    name: 'Trees',
    geometryType: 'corvaneGeometryPoint' as const,
    fields: [
      { name: 'KIND', type: 'corvaneFieldTypeString', alias: 'Kind of tree' },
      { name: 'HEIGHT', type: 'corvaneFieldTypeDouble', alias: 'Height' },
      { name: 'PLANTED', type: 'corvaneFieldTypeDate', alias: 'Planted' },
    ],
  },
  featureSet: { features: trees.map((attributes) => ({ attributes, geometry: { x: 0, y: 0 } })) },
}

export default ((show) => {
  const filter = new SingleFilter({ mapLayer: new FeatureLayer(layer), isEnableInteractiveFilter: true })
  const container = make('div', 'kesto-filter')
  const output = make('p', '', { role: 'status' })
  container.append(filter.domNode, output)
  show('one condition, and its text', container)
  container.addEventListener('focusout', () => {
    const part = filter.toJson()
    const { whereClause } = filter.builtSingleFilterString(part)
    showMarkup(output, part && `${filter.buildFriendlyTextExpr(part)}: ${escapeHTML(whereClause)}`)
  })
}) satisfies Section
