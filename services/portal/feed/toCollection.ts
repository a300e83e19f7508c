import { XMLParser } from 'fast-xml-parser'
import { fromGeoJson } from '../../geometry/json'
import toMercator from '../../geometry/toMercator'
import ServiceFault from '../../ServiceFault'
import { type Element, elementsOf, textOf } from './elements'
import locationsOf, { type FeedLocation, type Position } from './locationsOf'

type Kind = FeedLocation['kind']

const fields = ['title', 'description', 'link', 'author', 'published'] as const

interface Entry extends FeedLocation {
  attributes: Record<(typeof fields)[number], string>
}

/** CDATA markers around the markup of a text. */
const cdataMarkers = /<!\[CDATA\[|\]\]>/g

/** Converts a GeoRSS feed to a feature collection. */
export default function toCollection(text: string, isMercator: boolean) {
  const parser = new XMLParser({
    ignoreAttributes: false,
    parseTagValue: false,
    removeNSPrefix: true,
    // Without this, numeric character references such as `&#8217;` aren't decoded.
    htmlEntities: true,
    // Keep XHTML texts as markup: their elements are part of the feed's XML.
    stopNodes: ['..summary[type=xhtml]', '..content[type=xhtml]'],
  })
  let root: Element
  try {
    root = parser.parse(text, true)
  } catch (error) {
    throw new ServiceFault(400, `The feed isn’t valid XML: ${(error as Error).message}`)
  }
  const channel = elementsOf((root.rss as Element)?.channel ?? root.feed ?? root.RDF)[0]
  if (!channel) throw new ServiceFault(400, 'This isn’t a feed.')
  const items = elementsOf(channel.item ?? channel.entry ?? (root.RDF as Element)?.item)
  const entries = items.flatMap(entriesOf)
  const positions = entries.flatMap(({ parts }) => parts.flat())
  const project = isMercator ? toMercator : (position: Position) => position
  const spatialReference = isMercator ? { wkid: 102100, latestWkid: 3857 } : { wkid: 4326 }
  const [xmin, ymin] = project(corner(positions, Math.min))
  const [xmax, ymax] = project(corner(positions, Math.max))
  return {
    name: textOf(channel.title),
    description: textOf(channel.description ?? channel.subtitle),
    snippet: '',
    visibility: 1,
    featureInfos: [],
    lookAtExtent: positions.length ? { xmin, ymin, xmax, ymax, spatialReference } : null,
    author: textOf(channel.author ?? channel.managingEditor),
    copyright: textOf(channel.copyright ?? channel.rights),
    featureCollection: {
      layers: (['Point', 'Polyline', 'Polygon'] as const)
        .map((kind) => ({ kind, found: entries.filter((entry) => entry.kind === kind) }))
        .filter(({ found }) => found.length)
        .map(({ kind, found }) => layerOf(kind, found, project, spatialReference)),
    },
  }
}

function layerOf(
  kind: Kind,
  entries: Entry[],
  project: (position: Position) => Position,
  spatialReference: object,
) {
  const geometryType = `corvaneGeometry${kind}`
  return {
    layerDefinition: {
      name: kind,
      type: 'Feature Layer',
      geometryType,
      objectIdField: 'OBJECTID',
      displayField: 'title',
      fields: [
        { name: 'OBJECTID', type: 'corvaneFieldTypeOID', alias: 'OBJECTID' },
        ...fields.map((name) => ({ name, type: 'corvaneFieldTypeString', alias: name, length: 4000 })),
      ],
      drawingInfo: { renderer: { type: 'simple', label: '', description: '', symbol: symbols[kind] } },
    },
    featureSet: {
      geometryType,
      spatialReference,
      features: entries.map(({ parts, attributes }, index) => {
        const projected = parts.map((part) => part.map(project))
        return {
          attributes: { OBJECTID: index + 1, ...attributes },
          geometry: { ...geometryOf(kind, projected), spatialReference },
        }
      }),
    },
    popupInfo: {
      title: '{title}',
      description: '{description}<p>{published}</p>',
      fieldInfos: [{ fieldName: 'description', stringFieldOption: 'richtext' }],
    },
  }
}

function geometryOf(kind: Kind, parts: Position[][]) {
  if (kind === 'Point') return { x: parts[0][0][0], y: parts[0][0][1] }
  if (kind === 'Polyline') return { paths: parts }
  return fromGeoJson({ type: 'Polygon', coordinates: parts }, 'corvaneGeometryPolygon')
}

/** An entry can have several locations. */
function entriesOf(item: Element): Entry[] {
  const attributes = {
    title: textOf(item.title),
    description: textOf(item.description ?? item.summary ?? item.content).replace(cdataMarkers, ''),
    link: textOf(item.link) || textOf(elementsOf(item.link)[0]?.['@_href']),
    author: textOf(item.author ?? item.creator),
    published: textOf(item.pubDate ?? item.published ?? item.updated ?? item.date),
  }
  return locationsOf(item).map((location) => ({ ...location, attributes }))
}

function corner(positions: Position[], pick: (...values: number[]) => number): Position {
  return positions.reduce(
    ([x, y], position) => [pick(x, position[0]), pick(y, position[1])],
    positions[0] ?? [0, 0],
  )
}

const outline = { type: 'corvaneSLS', style: 'corvaneSLSSolid', color: [255, 255, 255, 255], width: 1.5 }
const symbols: Record<Kind, object> = {
  Point: { type: 'corvaneSMS', style: 'corvaneSMSCircle', color: [214, 89, 18, 255], size: 11, outline },
  Polyline: { type: 'corvaneSLS', style: 'corvaneSLSSolid', color: [214, 89, 18, 255], width: 3 },
  Polygon: { type: 'corvaneSFS', style: 'corvaneSFSSolid', color: [214, 89, 18, 90], outline },
}
