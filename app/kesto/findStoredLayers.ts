import { isSameAddress } from 'corvane/urlUtils'

/** What settings tell of a layer, or a map of its own. */
export interface LayerNames {
  id?: string | null
  title?: string | null
  url?: string | null
}

/**
 * For each record of a tool's settings the layer that it was made for, in the map that is shown now; nothing where the
 * map has none. Other maps use the same ids, a map may show one address several times, and titles repeat: what names a
 * layer exactly comes first, and each layer belongs to one record at most, or to several that name it alike.
 */
export default function findStoredLayers<Layer>(
  stored: LayerNames[],
  layers: Layer[],
  describe: (layer: Layer) => LayerNames,
): (Layer | undefined)[] {
  const free = new Map(layers.map((layer) => [layer, describe(layer)]))
  const found: (Layer | undefined)[] = stored.map(() => undefined)
  for (const isMeant of ways) {
    stored.forEach((record, index) => {
      if (found[index]) return
      const fitting = [...free].filter(([, layer]) => isMeant(record, layer))
      // A title alone says nothing where several bear it and what else is stored fits none of them.
      if (isMeant === isNamesake && (record.id || record.url) && fitting.length > 1) return
      found[index] = fitting[0]?.[0]
      if (fitting[0]) free.delete(fitting[0][0])
    })
  }
  return found.map(
    (layer, index) => layer ?? found[stored.findIndex((other) => isAlike(stored[index]!, other))],
  )
}

function isAlike(one: LayerNames, other: LayerNames): boolean {
  return one.id === other.id && one.title === other.title && one.url === other.url
}

type Way = (record: LayerNames, layer: LayerNames) => boolean

const isCalled: Way = ({ title }, layer) => !!title && title === layer.title
const isThere: Way = ({ url }, layer) => isSameAddress(url, layer.url)
const hasId: Way = ({ id }, layer) => !!id && id.toLowerCase() === layer.id?.toLowerCase()
const isNamesake: Way = (record, layer) => !(record.id && record.url) && isCalled(record, layer)

/** Whether address and title both say that it is another layer, of another map. */
const isForeign: Way = (record, layer) =>
  !!(record.title && layer.title && record.url && layer.url) &&
  !isCalled(record, layer) &&
  !isThere(record, layer)

/** From the exact one on. */
const ways: Way[] = [
  (record, layer) => hasId(record, layer) && isCalled(record, layer) && isThere(record, layer),
  (record, layer) => hasId(record, layer) && (isCalled(record, layer) || isThere(record, layer)),
  ({ id, title, url }, layer) => !title && !url && hasId({ id }, layer),
  (record, layer) => isCalled(record, layer) && isThere(record, layer),
  isNamesake,
  (record, layer) => hasId(record, layer) && !isForeign(record, layer),
  ({ id, title, url }, layer) => !id && !title && isThere({ url }, layer),
]
