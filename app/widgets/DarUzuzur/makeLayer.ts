import type Graphic from 'corvane/graphic'
import InfoTemplate from 'corvane/InfoTemplate'
import FeatureLayer from 'corvane/layers/FeatureLayer'
import UniqueValueRenderer from 'corvane/renderers/UniqueValueRenderer'
import { fromJson } from 'corvane/symbols/jsonUtils'
import make from 'toolkit/make'
import type CsvTable from './CsvTable'
import type DarUzuzurConfig from './DarUzuzurConfig'
import type { EnrichField } from './DarUzuzurConfig'
import type texts from './nls/strings.json'

export const idField = '__OBJECTID'
/** This column is always empty, but programs that read exported files may rely on it. */
export const spareField = 'Out'

/** The column for a layer's field. Fields with the same name share it only if their labels are the same, too. */
export function columnFor({ fieldName, label }: EnrichField, config: DarUzuzurConfig): string {
  const fields = config.enrichLayers.flatMap(({ fields }) => fields)
  const first = fields.find((field) => field.fieldName === fieldName)!
  // A layer made from an earlier download can have fields with these names.
  const isReserved = [idField, spareField, config.intersectField].includes(fieldName)
  return first.label === label && !isReserved ? fieldName : `${fieldName} ${label}`
}

/** The columns that the layers add to the points. */
export function addedFields(config: DarUzuzurConfig): EnrichField[] {
  const fields = config.enrichLayers.flatMap(({ fields }) => fields)
  const labels = new Map(fields.map((field) => [columnFor(field, config), field.label]))
  return [...labels].map(([fieldName, label]) => ({ fieldName, label }))
}

/** A point's attributes, with the original texts of the file. */
export function getOriginalAttributes({ attributes }: Graphic, table: CsvTable): Record<string, unknown> {
  return { ...attributes, ...table.textsOf(Number(attributes[idField]) - 1) }
}

/** Creates a layer with the points of a file. */
export default function makeLayer(
  points: Graphic[],
  table: CsvTable,
  config: DarUzuzurConfig,
  nls: typeof texts,
): FeatureLayer {
  const { intersectField, valueIn, valueOut } = config
  const textField = (name: string, alias = name) => ({ name, alias, type: 'corvaneFieldTypeString' })
  const definition = {
    name: 'CSV Layer',
    type: 'Feature Layer',
    geometryType: 'corvaneGeometryPoint' as const,
    objectIdField: idField,
    typeIdField: '',
    types: [],
    capabilities: 'Query',
    fields: [
      { name: idField, alias: nls.rowNumber, type: 'corvaneFieldTypeOID', editable: false },
      ...table.columns.map(({ name, title, values }) => ({
        ...textField(name, title),
        ...(values.kind === 'number' && { type: 'corvaneFieldTypeDouble' }),
      })),
      textField(intersectField),
      { ...textField(spareField, 'GLProcessed'), editable: false },
      ...addedFields(config).map(({ fieldName, label }) => textField(fieldName, label)),
    ],
  }
  const [insideSymbol, outsideSymbol] = [config.SymbolWithin, config.SymbolOutside].map((symbol) =>
    fromJson(symbol),
  )
  const renderer = new UniqueValueRenderer(outsideSymbol!, intersectField)
  renderer.addValue({ value: valueIn, symbol: insideSymbol!, label: `${intersectField}: ${valueIn}` })
  renderer.addValue({ value: valueOut, symbol: outsideSymbol!, label: `${intersectField}: ${valueOut}` })
  const layer = new FeatureLayer({ layerDefinition: definition }, { id: 'csvLayer' })
  layer.setInfoTemplate(
    new InfoTemplate({
      title: '',
      content: (point) => createPopupContent(getOriginalAttributes(point, table), layer, nls),
    }),
  )
  layer.setRenderer(renderer)
  for (const point of points) layer.add(point)
  return layer
}

/** Fields that only have a meaning for the software that created the data. */
const hiddenFields = /^(stretched value|[ft]node_|[lr]?poly_|subclass_?|rings_n?ok|(?!.*_i.).*_i)$/i

function createPopupContent(
  attributes: Record<string, unknown>,
  { fields }: FeatureLayer,
  nls: typeof texts,
): HTMLElement {
  const content = make('div')
  const table = make('table')
  for (const { name, alias } of fields) {
    if (name === spareField || hiddenFields.test(name)) continue
    const row = table.insertRow()
    row.insertCell().textContent = `${alias}: `
    Object.assign(row.insertCell(), { dir: 'auto', textContent: String(attributes[name] ?? '') })
  }
  content.append(make('b', '', { textContent: nls.results.label }), make('hr'), table)
  return content
}
