import { isSameUrl } from 'corvane/urlUtils'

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
  const namesByLayer = new Map(layers.map((layer) => [layer, describe(layer)]))
  const updatedRecords = updateSublayerNumbers(stored, [...namesByLayer.values()])
  const renumberedRecords = updatedRecords.filter((record, index) => record !== stored[index])
  // If another sublayer now has this record's number, the record's own layer is gone.
  const isGone = (record: LayerNames) =>
    !!record.title && renumberedRecords.some((other) => hasId(record, other) && !hasTitle(record, other))
  const records = updatedRecords.map((record) => (isGone(record) ? {} : withoutPositionId(record)))
  const unmatched = new Map(namesByLayer)
  const found: (Layer | undefined)[] = records.map(() => undefined)
  const find = (candidates: typeof namesByLayer, matches: Matcher) =>
    records.forEach((record, index) => {
      if (found[index]) return
      const matching = [...candidates].filter(([, names]) => matches(record, names))
      // If several layers match, only those with the stored title and URL count.
      const [first] =
        matching.length > 1 ? matching.filter(([, names]) => hasTitleAndUrl(record, names)) : matching
      if (!first) return
      found[index] = first[0]
      unmatched.delete(first[0])
    })
  for (const matches of byId) find(namesByLayer, matches)
  for (const matches of byOtherNames) find(unmatched, matches)
  find(namesByLayer, (record, names) => !record.id && hasTitleAndUrl(record, names))
  return found.map(
    (layer, index) => layer ?? found[records.findIndex((other) => isSameRecord(records[index]!, other))],
  )
}

/**
 * If a map has no IDs, each layer gets one from its position in the list. After a layer is removed, the next one gets
 * its ID. So such an ID counts only if nothing else is known.
 */
function withoutPositionId({ id, title, url }: LayerNames): LayerNames {
  const isPositionId = !!(title || url) && /^(layer|table)_\d+([._]|$)/.test(id ?? '')
  return { id: isPositionId ? null : id, title, url }
}

/**
 * Whether a match is certain enough to edit the layer. If the map has no IDs, a layer that matches only by title or URL
 * may be another one that has taken the place of a removed layer.
 */
export function isCertainMatch(record: LayerNames, layer: LayerNames): boolean {
  return !record.id || !!withoutPositionId(record).id || hasTitleAndUrl(record, layer)
}

function isSameRecord(a: LayerNames, b: LayerNames): boolean {
  return a.id === b.id && a.title === b.title && a.url === b.url
}

type Matcher = (record: LayerNames, layer: LayerNames) => boolean

const hasTitle: Matcher = ({ title }, layer) => !!title && title === layer.title
const hasSimilarTitle: Matcher = ({ title }, layer) =>
  !!title && title.toLowerCase() === layer.title?.toLowerCase()
const hasUrl: Matcher = ({ url }, layer) => isSameUrl(url, layer.url)
const hasId: Matcher = ({ id }, layer) => !!id && id.toLowerCase() === layer.id?.toLowerCase()

/** Whether the layer has the stored title and URL. If only one of them is stored, only that one counts. */
const hasTitleAndUrl: Matcher = (record, layer) =>
  !!(record.title || record.url) &&
  (!record.title || hasTitle(record, layer)) &&
  (!record.url || hasUrl(record, layer))

/** Whether both title and URL contradict a match. Then the layer belongs to another map. */
const isFromOtherMap: Matcher = (record, layer) =>
  !!(record.title && layer.title && record.url && layer.url) &&
  !hasTitle(record, layer) &&
  !hasUrl(record, layer)

/**
 * Updates records whose sublayers have a new number, which is part of their ID and URL, because the service was
 * published again. The title tells which sublayer it is, unless that one belongs to another record.
 */
export function updateSublayerNumbers(records: LayerNames[], layers: LayerNames[]): LayerNames[] {
  const isExact: Matcher = (record, layer) =>
    hasTitleAndUrl(record, layer) && (!record.id || hasId(record, layer))
  const isTaken = (layer: LayerNames) => records.some((record) => isExact(record, layer))
  return records.map((record) => {
    // Keep exact matches: a map may also show a sublayer separately, under the title of another one.
    if (layers.some((layer) => isExact(record, layer))) return record
    const sublayer = parseSublayer(withoutPositionId(record))
    for (const hasService of [hasId, hasUrl]) {
      const sameTitle = layers.filter(
        (layer) => hasTitle(record, layer) && hasService(sublayer, parseSublayer(layer)),
      )
      if (sameTitle.some((layer) => parseSublayer(layer).number === sublayer.number)) return record
      if (sameTitle.length === 1 && !isTaken(sameTitle[0]!)) return sameTitle[0]!
    }
    return record
  })
}

/** A sublayer's service, and its number there. Editable layers don't count as sublayers. */
function parseSublayer({ id, url }: LayerNames): LayerNames & { number?: string } {
  const [, service, number] = /^(.+\/MapServer)\b.*?\/(\d+)\/*(\?|$)/i.exec(url ?? '') ?? []
  const [, serviceId, idNumber] = /^(.+)[._](\d+)$/.exec(id ?? '') ?? []
  return !id || number === idNumber ? { id: serviceId, url: service, number } : {}
}

/** Matches by ID, starting with the most exact one. */
const byId: Matcher[] = [
  (record, layer) => hasId(record, layer) && hasTitle(record, layer) && hasUrl(record, layer),
  (record, layer) => hasId(record, layer) && (hasTitle(record, layer) || hasUrl(record, layer)),
  (record, layer) => hasId(record, layer) && !isFromOtherMap(record, layer),
]
const byOtherNames: Matcher[] = [
  // Layers from files have no URL.
  (record, layer) => hasTitle(record, layer) && (hasUrl(record, layer) || (!record.url && !layer.url)),
  ...[hasUrl, hasTitle, hasSimilarTitle].map(
    (matches): Matcher =>
      (record, layer) =>
        !record.id && matches(record, layer),
  ),
]
