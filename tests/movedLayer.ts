import type { Page, Route } from 'playwright-core'
import readWhere from '../rules/where/readWhere'

type Attributes = Record<string, unknown>

const longName = `The ${'very '.repeat(999)}long name`
const sights = [
  ['Old Mill', 'm', '9', '-2208988800000', 'Wet in spring\nAsk for the key', 0],
  ['Town Hall', 'h', '10', '946684800000', null, 4000],
  [longName, 'm', '100', '1700000000000', '', 8000],
] as const

const field = (name: string, type: string, overrides = {}) => ({
  name,
  type: `corvaneFieldType${type}`,
  alias: name,
  editable: type !== 'OID',
  nullable: true,
  ...overrides,
})
const kinds = [
  { code: 'm', name: 'Mill' },
  { code: 'h', name: 'Hall' },
]
const fields = [
  field('objectid', 'OID'),
  field('name', 'String', { length: 6000 }),
  field('kind', 'String', { domain: { type: 'codedValue', name: 'kinds', codedValues: kinds } }),
  field('visitors', 'Integer'),
  field('built', 'Date'),
  field('notes', 'String', { length: 500 }),
]
const spatialReference = { wkid: 102100 }
const createSymbol = (...rgb: number[]) => ({
  type: 'corvaneSMS',
  style: 'corvaneSMSCircle',
  size: 16,
  color: [...rgb, 255],
})

const description = {
  currentVersion: 10.2,
  id: 0,
  name: 'Sights',
  type: 'Feature Layer',
  maxRecordCount: 1000,
  geometryType: 'corvaneGeometryPoint',
  objectIdField: 'objectid',
  displayField: 'name',
  fields,
  capabilities: 'Create,Delete,Query,Update,Editing,Data',
  typeIdField: '',
  extent: { xmin: -1000, ymin: -1000, xmax: 9000, ymax: 1000, spatialReference },
  drawingInfo: { renderer: { type: 'simple', symbol: createSymbol(0, 0, 0) } },
  templates: [{ name: 'Sight', prototype: { attributes: { name: 'New' } } }],
}

export const layerUrl = '/server/rest/services/Moved/FeatureServer/0'

/** This map was saved before the layer was moved to a database with lowercase field names. */
export const webMap = {
  operationalLayers: [
    {
      id: 'sights',
      layerType: 'OrluneFeatureLayer',
      url: layerUrl,
      popupInfo: {
        title: '{NAME}',
        fieldInfos: [
          { fieldName: 'NAME', label: 'Name', visible: true, isEditable: true },
          { fieldName: 'KIND', label: 'Kind', visible: true, isEditable: true },
          {
            fieldName: 'VISITORS',
            label: 'Visitors',
            visible: true,
            isEditable: true,
            format: { places: 1 },
          },
          { fieldName: 'BUILT', label: 'Built', visible: true, format: { dateFormat: 'year' } },
          { fieldName: 'NOTES', label: 'Notes', visible: true, isEditable: true },
        ],
      },
      layerDefinition: {
        definitionExpression: 'VISITORS > 0',
        drawingInfo: {
          renderer: {
            type: 'uniqueValue',
            field1: 'KIND',
            defaultSymbol: createSymbol(0, 0, 0),
            defaultLabel: 'Other',
            uniqueValueInfos: [
              { value: 'm', label: 'Mills', symbol: createSymbol(255, 0, 0) },
              { value: 'h', label: 'Halls', symbol: createSymbol(0, 0, 255) },
            ],
          },
        },
      },
    },
  ],
  baseMap: { title: 'None', baseMapLayers: [] },
  spatialReference,
}

/**
 * Simulates a town's own service. It has lowercase field names, returns all values as text, and `null` if there are no
 * features. Some texts are long or have several lines. Edits are stored in the records that this function returns.
 */
export default async function serveMovedLayer(page: Page): Promise<Attributes[]> {
  const records: Attributes[] = sights.map(([name, kind, visitors, built, notes], index) => ({
    objectid: String(index + 1),
    name,
    kind,
    visitors,
    built,
    notes,
  }))
  const toFeatures = (found: Attributes[]) =>
    found.map((attributes) => ({
      attributes,
      geometry: { x: sights[Number(attributes['objectid']) - 1]?.[5] ?? 0, y: 0 },
    }))
  const find = ({ where, objectIds, geometry }: Record<string, string | undefined>) => {
    const matches = readWhere(where ?? '', fields)
    const { xmin = -Infinity, xmax = Infinity } = geometry ? JSON.parse(geometry) : {}
    const ids = objectIds?.split(',')
    return toFeatures(records).filter(
      ({ attributes, geometry: { x } }) =>
        matches(attributes) &&
        x >= xmin &&
        x <= xmax &&
        (!ids || ids.includes(String(attributes['objectid']))),
    )
  }
  const respond = (operation: string, parameters: Record<string, string>): object => {
    if (operation === '/applyEdits') {
      const updates = JSON.parse(parameters['updates'] ?? '[]') as { attributes: Attributes }[]
      const updateResults = updates.map(({ attributes }) => {
        const record = records.find(({ objectid }) => objectid === String(attributes['objectid']))
        Object.assign(record!, attributes, { objectid: record!['objectid'] })
        return { objectId: Number(attributes['objectid']), success: true }
      })
      return { addResults: [], updateResults, deleteResults: [] }
    }
    if (operation !== '/query') return description
    const features = find(parameters)
    if (parameters['returnCountOnly'] === 'true') return { count: features.length }
    const objectIds = features.map(({ attributes }) => Number(attributes['objectid']))
    if (parameters['returnIdsOnly'] === 'true')
      return { objectIdFieldName: 'objectid', objectIds: features.length ? objectIds : null }
    return {
      objectIdFieldName: 'objectid',
      geometryType: 'corvaneGeometryPoint',
      spatialReference,
      fields,
      features: features.length ? features : null,
    }
  }
  await page.route(`**${layerUrl}**`, (route: Route) => {
    const request = route.request()
    const { pathname, searchParams } = new URL(request.url())
    const parameters = new URLSearchParams(request.postData() ?? searchParams)
    return route.fulfill({ json: respond(pathname.split(layerUrl)[1]!, Object.fromEntries(parameters)) })
  })
  await page.route('**/content/items/moved**', (route: Route) => {
    const item = {
      id: 'moved',
      title: 'Sights',
      type: 'Web Map',
      extent: [
        [-0.02, -0.02],
        [0.1, 0.02],
      ],
    }
    return route.fulfill({ json: /moved\/data/.test(route.request().url()) ? webMap : item })
  })
  return records
}
