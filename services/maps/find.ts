import { quote } from '../database/columns'
import { readReference } from '../geometry/references'
import { readTime } from '../layers/parameters'
import ServiceFault from '../ServiceFault'
import chooseLayers from './chooseLayers'
import { resultOf } from './identify'
import identifyAt from './identifyAt'
import type MapServices from './MapServices'

/** The maximum length of a search text, because all of it is compared with the texts of every record. */
const longestText = 1000

/** Finds records that contain a text in one of their fields. */
export default function registerFind(services: MapServices) {
  services.operation('/find', async ({ service, parameters }) => {
    const { database } = services.context
    const text = parameters.searchText?.trim()
    if (!text) throw new ServiceFault(400, 'The parameter "searchText" is missing.')
    if (text.length > longestText)
      throw new ServiceFault(400, `The parameter "searchText" can have up to ${longestText} characters.`)
    if (!parameters.layers?.trim()) throw new ServiceFault(400, 'The parameter "layers" is missing.')
    const reference = await readReference(database, parameters.sr || String(service.wkid ?? 102100))
    const isPart = parameters.contains !== 'false'
    const names = (parameters.searchFields ?? '')
      .toLowerCase()
      .split(',')
      .map((name) => name.trim())
      .filter(Boolean)
    const fieldsOf = (layer: (typeof service.layers)[number]) =>
      layer.fields!.filter(({ name, type }) =>
        names.length ? names.includes(name.toLowerCase()) : type === 'corvaneFieldTypeString',
      )

    const layers = chooseLayers(service, { ...parameters, layers: `show:${parameters.layers}` }, Number.NaN)
    const found = await identifyAt(database, layers, {
      srid: reference.srid,
      outSrid: reference.srid,
      time: parameters.time?.trim() ? readTime(parameters.time) : undefined,
      condition: (layer, values) => {
        const fields = fieldsOf(layer)
        if (!fields.length) return 'false'
        const value = values.add(text, 'text')
        const tests = fields.map(({ name }) =>
          isPart
            ? `position(lower(${value}) IN lower(${quote(name)}::text)) > 0`
            : `lower(${quote(name)}::text) = lower(${value})`,
        )
        return `(${tests.join(' OR ')})`
      },
    })
    const matches = (value: unknown) => {
      const held = String(value ?? '').toLowerCase()
      return isPart ? held.includes(text.toLowerCase()) : held === text.toLowerCase()
    }
    return {
      results: found.map((one) => ({
        ...resultOf(one, reference, parameters.returnGeometry !== 'false'),
        foundFieldName: fieldsOf(one.layer).find(({ name }) => matches(one.attributes[name]))?.name ?? '',
      })),
    }
  })
}
