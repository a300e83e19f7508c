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
 * layer exactly comes first. A layer belongs to one record, or to several that mean the same.
 */
export default function findStoredLayers<Layer>(
  stored: LayerNames[],
  layers: Layer[],
  describe: (layer: Layer) => LayerNames,
): (Layer | undefined)[] {
  const all = new Map(layers.map((layer) => [layer, describe(layer)]))
  const present = renumbered(stored, [...all.values()])
  const moved = present.filter((record, index) => record !== stored[index])
  // Where another one has moved to, the one that had the number is gone.
  const isGone = (record: LayerNames) =>
    !!record.title && moved.some((other) => hasId(record, other) && !isCalled(record, other))
  const records = present.map((record) => (isGone(record) ? {} : withoutPlace(record)))
  const free = new Map(all)
  const found: (Layer | undefined)[] = records.map(() => undefined)
  const find = (candidates: typeof all, isMeant: Way) =>
    records.forEach((record, index) => {
      if (found[index]) return
      const fitting = [...candidates].filter(([, layer]) => isMeant(record, layer))
      // One name of two says nothing where several layers bear it.
      const [first] = fitting.length > 1 ? fitting.filter(([, layer]) => fits(record, layer)) : fitting
      if (!first) return
      found[index] = first[0]
      free.delete(first[0])
    })
  for (const isMeant of byId) find(all, isMeant)
  for (const isMeant of byOtherNames) find(free, isMeant)
  find(all, (record, layer) => !record.id && fits(record, layer))
  return found.map(
    (layer, index) => layer ?? found[records.findIndex((other) => isAlike(records[index]!, other))],
  )
}

/**
 * An id that a map made up, from the layer's place in the list, is the next one's when a layer is taken away: it counts
 * only where nothing else is known.
 */
function withoutPlace({ id, title, url }: LayerNames): LayerNames {
  const isMadeUp = !!(title || url) && /^(layer|table)_\d+([._]|$)/.test(id ?? '')
  return { id: isMadeUp ? null : id, title, url }
}

/**
 * Whether a layer that was found can be changed without a doubt. In a map without ids, what has only the title or the
 * address may be the next one in the place of one that is gone.
 */
export function isSure(record: LayerNames, layer: LayerNames): boolean {
  return !record.id || !!withoutPlace(record).id || fits(record, layer)
}

function isAlike(one: LayerNames, other: LayerNames): boolean {
  return one.id === other.id && one.title === other.title && one.url === other.url
}

type Way = (record: LayerNames, layer: LayerNames) => boolean

const isCalled: Way = ({ title }, layer) => !!title && title === layer.title
const isCalledAlike: Way = ({ title }, layer) => !!title && title.toLowerCase() === layer.title?.toLowerCase()
const isThere: Way = ({ url }, layer) => isSameAddress(url, layer.url)
const hasId: Way = ({ id }, layer) => !!id && id.toLowerCase() === layer.id?.toLowerCase()

/** Whether the layer has the title and the address that are stored, as far as they are. */
const fits: Way = (record, layer) =>
  !!(record.title || record.url) &&
  (!record.title || isCalled(record, layer)) &&
  (!record.url || isThere(record, layer))

/** Whether address and title both say that it is another layer, of another map. */
const isForeign: Way = (record, layer) =>
  !!(record.title && layer.title && record.url && layer.url) &&
  !isCalled(record, layer) &&
  !isThere(record, layer)

/**
 * The records as they would be stored now: a sublayer's id and address tell its number, which is another's once its
 * service was published anew. Its title tells which it is, unless another record has that one.
 */
export function renumbered(records: LayerNames[], layers: LayerNames[]): LayerNames[] {
  const isThat: Way = (record, layer) => fits(record, layer) && (!record.id || hasId(record, layer))
  const isTaken = (layer: LayerNames) => records.some((record) => isThat(record, layer))
  return records.map((record) => {
    // A map may show a sublayer once more, on its own and under another's title.
    if (layers.some((layer) => isThat(record, layer))) return record
    const part = partOf(withoutPlace(record))
    for (const isOfService of [hasId, isThere]) {
      const alike = layers.filter((layer) => isCalled(record, layer) && isOfService(part, partOf(layer)))
      if (alike.some((layer) => partOf(layer).number === part.number)) return record
      if (alike.length === 1 && !isTaken(alike[0]!)) return alike[0]!
    }
    return record
  })
}

/** The service that a sublayer is of, and its number there; what can be edited is none. */
function partOf({ id, url }: LayerNames): LayerNames & { number?: string } {
  const [, service, number] = /^(.+\/MapServer)\b.*?\/(\d+)\/*(\?|$)/i.exec(url ?? '') ?? []
  const [, own, same] = /^(.+)[._](\d+)$/.exec(id ?? '') ?? []
  return !id || number === same ? { id: own, url: service, number } : {}
}

/** From the exact one on. */
const byId: Way[] = [
  (record, layer) => hasId(record, layer) && isCalled(record, layer) && isThere(record, layer),
  (record, layer) => hasId(record, layer) && (isCalled(record, layer) || isThere(record, layer)),
  (record, layer) => hasId(record, layer) && !isForeign(record, layer),
]
const byOtherNames: Way[] = [
  // What came from a file has no address.
  (record, layer) => isCalled(record, layer) && (isThere(record, layer) || (!record.url && !layer.url)),
  ...[isThere, isCalled, isCalledAlike].map(
    (isMeant): Way =>
      (record, layer) =>
        !record.id && isMeant(record, layer),
  ),
]
