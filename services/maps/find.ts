import { fieldOf } from '../../rules/fields/getCodedValueName'
import type { LayerEntry } from '../catalog/types'
import { quote } from '../database/columns'
import { readSpatialReference } from '../geometry/references'
import { readTime, splitList } from '../layers/parameters'
import ServiceFault from '../ServiceFault'
import { resultOf } from './identify'
import identifyAt from './identifyAt'
import type MapServices from './MapServices'
import selectLayers from './selectLayers'

/** The maximum length of a search text, because all of it is compared with the texts of every record. */
const maxTextLength = 1000

/** Finds records that contain a text in one of their fields. */
export default function registerFind(services: MapServices) {
  services.registerOperation('/find', async ({ service, parameters }) => {
    const { database } = services.context
    const text = parameters.searchText?.trim()
    if (!text) throw new ServiceFault(400, 'The parameter "searchText" is missing.')
    if (text.length > maxTextLength)
      throw new ServiceFault(400, `The parameter "searchText" can have up to ${maxTextLength} characters.`)
    if (!parameters.layers?.trim()) throw new ServiceFault(400, 'The parameter "layers" is missing.')
    const reference = await readSpatialReference(database, parameters.sr || String(service.wkid ?? 102100))
    const matchesPart = parameters.contains !== 'false'
    const fieldsOf = ({ fields = [] }: LayerEntry) => {
      const names = splitList(fields, parameters.searchFields)
      const requested = names.map((name) => fieldOf(fields, name))
      return fields.filter((field) =>
        names.length ? requested.includes(field) : field.type === 'corvaneFieldTypeString',
      )
    }

    const layers = selectLayers(service, { ...parameters, layers: `show:${parameters.layers}` }, Number.NaN)
    const found = await identifyAt(database, layers, {
      srid: reference.srid,
      outSrid: reference.srid,
      time: parameters.time?.trim() ? readTime(parameters.time) : undefined,
      condition: (layer, values) => {
        const fields = fieldsOf(layer)
        if (!fields.length) return 'false'
        const value = values.add(text, 'text')
        const tests = fields.map(({ name }) =>
          matchesPart
            ? `position(lower(${value}) IN lower(${quote(name)}::text)) > 0`
            : `lower(${quote(name)}::text) = lower(${value})`,
        )
        return `(${tests.join(' OR ')})`
      },
    })
    const matches = (value: unknown) => {
      const valueText = String(value ?? '').toLowerCase()
      return matchesPart ? valueText.includes(text.toLowerCase()) : valueText === text.toLowerCase()
    }
    return {
      results: found.map((record) => ({
        ...resultOf(record, reference, parameters.returnGeometry !== 'false'),
        foundFieldName:
          fieldsOf(record.layer).find(({ name }) => matches(record.attributes[name]))?.name ?? '',
      })),
    }
  })
}
