import { isSameAddress } from 'corvane/urlUtils'

/** What settings or a map store to identify a layer. */
export interface LayerNames {
  id?: string | null
  title?: string | null
  url?: string | null
}

/**
 * Finds the layer in the current map that each record of a tool's settings belongs to, or undefined if there is none.
 * Other maps use the same IDs, a map may show one URL several times, and titles repeat, so the most exact matches are
 * found first. A layer belongs to one record, or to several that mean the same layer.
 */
export default function findStoredLayers<Layer>(
  stored: LayerNames[],
  layers: Layer[],
  describe: (layer: Layer) => LayerNames,
): (Layer | undefined)[] {
  const all = new Map(layers.map((layer) => [layer, describe(layer)]))
  const present = renumbered(stored, [...all.values()])
  const moved = present.filter((record, index) => record !== stored[index])
  // If another sublayer now has this record's number, the record's own layer is gone.
  const isGone = (record: LayerNames) =>
    !!record.title && moved.some((other) => hasId(record, other) && !isCalled(record, other))
  const records = present.map((record) => (isGone(record) ? {} : withoutPlace(record)))
  const free = new Map(all)
  const found: (Layer | undefined)[] = records.map(() => undefined)
  const find = (candidates: typeof all, isMeant: Way) =>
    records.forEach((record, index) => {
      if (found[index]) return
      const fitting = [...candidates].filter(([, layer]) => isMeant(record, layer))
      // If several layers match, only those with the stored title and URL count.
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
 * If a map has no IDs, each layer gets one from its position in the list. After a layer is removed, the next one gets
 * its ID. So such an ID counts only if nothing else is known.
 */
function withoutPlace({ id, title, url }: LayerNames): LayerNames {
  const isMadeUp = !!(title || url) && /^(layer|table)_\d+([._]|$)/.test(id ?? '')
  return { id: isMadeUp ? null : id, title, url }
}

/**
 * Whether a match is certain enough to edit the layer. If the map has no IDs, a layer that matches only by title or URL
 * may be another one that has taken the place of a removed layer.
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

/** Whether the layer has the stored title and URL. If only one of them is stored, only that one counts. */
const fits: Way = (record, layer) =>
  !!(record.title || record.url) &&
  (!record.title || isCalled(record, layer)) &&
  (!record.url || isThere(record, layer))

/** Whether both title and URL contradict a match. Then the layer belongs to another map. */
const isForeign: Way = (record, layer) =>
  !!(record.title && layer.title && record.url && layer.url) &&
  !isCalled(record, layer) &&
  !isThere(record, layer)

/**
 * Updates records whose sublayers have a new number, which is part of their ID and URL, because the service was
 * published again. The title tells which sublayer it is, unless that one belongs to another record.
 */
export function renumbered(records: LayerNames[], layers: LayerNames[]): LayerNames[] {
  const isThat: Way = (record, layer) => fits(record, layer) && (!record.id || hasId(record, layer))
  const isTaken = (layer: LayerNames) => records.some((record) => isThat(record, layer))
  return records.map((record) => {
    // Keep exact matches: a map may also show a sublayer separately, under the title of another one.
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

/** A sublayer's service, and its number there. Editable layers don't count as sublayers. */
function partOf({ id, url }: LayerNames): LayerNames & { number?: string } {
  const [, service, number] = /^(.+\/MapServer)\b.*?\/(\d+)\/*(\?|$)/i.exec(url ?? '') ?? []
  const [, own, same] = /^(.+)[._](\d+)$/.exec(id ?? '') ?? []
  return !id || number === same ? { id: own, url: service, number } : {}
}

/** Matches by ID, starting with the most exact one. */
const byId: Way[] = [
  (record, layer) => hasId(record, layer) && isCalled(record, layer) && isThere(record, layer),
  (record, layer) => hasId(record, layer) && (isCalled(record, layer) || isThere(record, layer)),
  (record, layer) => hasId(record, layer) && !isForeign(record, layer),
]
const byOtherNames: Way[] = [
  // Layers from files have no URL.
  (record, layer) => isCalled(record, layer) && (isThere(record, layer) || (!record.url && !layer.url)),
  ...[isThere, isCalled, isCalledAlike].map(
    (isMeant): Way =>
      (record, layer) =>
        !record.id && isMeant(record, layer),
  ),
]
