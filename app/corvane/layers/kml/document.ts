import readMoment from 'rules/time/readMoment'
import type { Position } from '../../geometry/Geometry'
import { child, children, parseXmlRoot, textOf } from '../xml'
import resolveUrls from './resolveUrls'
import readShapes, { type KMLShape, parsePositions } from './shapes'
import Styles, { colorOf, type KMLStyle } from './styles'

export interface KMLPlacemark {
  id: number
  /** The placemark's ID in the document. */
  xmlId: string
  name: string
  /** HTML from the document, which isn't sanitized yet. */
  description: string
  snippet: string
  visible: boolean
  folder: number
  shapes: KMLShape[]
  style: KMLStyle
  data: Record<string, string>
  time: KMLTime | null
}

export type KMLTime = [start: number | null, end: number | null]

export interface KMLFolder {
  id: number
  name: string
  description: string
  visible: boolean
  /** -1 at the top level. */
  parent: number
}

export interface KMLOverlay {
  id: number
  name: string
  href: string
  opacity: number
  visible: boolean
  folder: number
  /** In degrees. */
  box: { xmin: number; ymin: number; xmax: number; ymax: number }
  /** The corners of a rotated or distorted image, counterclockwise from its lower left. */
  corners?: Position[]
  /** Overlays with a higher order are drawn above others. */
  order: number
  time: KMLTime | null
}

export interface KMLLink {
  id: number
  name: string
  href: string
  visible: boolean
  folder: number
  /** Seconds until the link is read again; 0 means never. */
  refreshInterval: number
}

export interface KMLDocument {
  name: string
  description: string
  folders: KMLFolder[]
  placemarks: KMLPlacemark[]
  overlays: KMLOverlay[]
  links: KMLLink[]
}

export function emptyDocument(): KMLDocument {
  return { name: '', description: '', folders: [], placemarks: [], overlays: [], links: [] }
}

/**
 * Reads a KML document, or adds a linked document to the folder of its link. `resolve` makes URLs complete. Many
 * documents omit the namespace or mix versions, so elements are recognized by their local names.
 */
export default function parseKML(
  text: string,
  resolve: (href: string) => string,
  result = emptyDocument(),
  folderId = -1,
  otherStyles?: ReadonlyMap<string, Styles>,
): KMLDocument {
  const root = parseXmlRoot(text)
  if (root?.localName !== 'kml') throw new Error('This isn’t a KML document.')
  const document = child(root, 'Document')
  result.name ||= textOf(document, 'name')
  result.description ||= textOf(document, 'description')
  const styles = new Styles(root, resolve, otherStyles)
  readFolder(document ?? root, folderId, result, styles, resolve, readTime(document ?? root))
  return result
}

function readFolder(
  parent: Element,
  folderId: number,
  result: KMLDocument,
  styles: Styles,
  resolve: (href: string) => string,
  inheritedTime: KMLTime | null,
): void {
  const { folders, placemarks, overlays, links } = result
  for (const element of parent.children) {
    const time = readTime(element) ?? inheritedTime
    const getDescription = () => resolveUrls(textOf(element, 'description'), resolve)
    const common = {
      id: folders.length + placemarks.length + overlays.length + links.length,
      name: textOf(element, 'name'),
      visible: textOf(element, 'visibility') !== '0',
      folder: folderId,
    }
    switch (element.localName) {
      case 'Document':
      case 'Folder': {
        const { id, name, visible } = common
        folders.push({ id, name, visible, parent: folderId, description: getDescription() })
        readFolder(element, id, result, styles, resolve, time)
        break
      }
      case 'Placemark': {
        const shapes = readShapes(element)
        if (!shapes.length) break
        placemarks.push({
          ...common,
          xmlId: element.id,
          description: getDescription(),
          snippet: textOf(element, 'Snippet') || textOf(element, 'snippet'),
          shapes,
          style: styles.of(element),
          data: readData(element),
          time,
        })
        break
      }
      case 'GroundOverlay': {
        const href = textOf(child(element, 'Icon'), 'href')
        const position = readPosition(element)
        const opacity = (colorOf(textOf(element, 'color'))?.[3] ?? 255) / 255
        const order = Number(textOf(element, 'drawOrder')) || 0
        if (position && href)
          overlays.push({ ...common, ...position, href: resolve(href), opacity, order, time })
        break
      }
      case 'NetworkLink': {
        const link = child(element, 'Link') ?? child(element, 'Url')
        const href = textOf(link, 'href')
        const hasInterval = textOf(link, 'refreshMode') === 'onInterval'
        const refreshInterval = hasInterval ? Number(textOf(link, 'refreshInterval')) || 4 : 0
        if (href) links.push({ ...common, href: resolve(href), refreshInterval })
      }
    }
  }
}

function readPosition(overlay: Element): Pick<KMLOverlay, 'box' | 'corners'> | null {
  const quad = parsePositions(textOf(child(overlay, 'LatLonQuad'), 'coordinates'))
  if (quad.length === 4) return { box: boxAround(quad), corners: quad }
  const element = child(overlay, 'LatLonBox')
  if (!element) return null
  const [west, south, east, north, rotation] = ['west', 'south', 'east', 'north', 'rotation'].map((name) =>
    Number(textOf(element, name)),
  ) as [number, number, number, number, number]
  // A box that crosses the date line has its east side at a smaller longitude than its west side.
  const box = { xmin: west, ymin: south, xmax: east < west ? east + 360 : east, ymax: north }
  if (!rotation) return { box }
  const corners = rotateBox(box, rotation)
  return { box: boxAround(corners), corners }
}

/** The corners of a box after a counterclockwise rotation, which is measured on the ground, not in degrees. */
function rotateBox({ xmin, ymin, xmax, ymax }: KMLOverlay['box'], degrees: number): Position[] {
  const [x, y] = [(xmin + xmax) / 2, (ymin + ymax) / 2]
  const [angle, longitudeScale] = [(degrees * Math.PI) / 180, Math.cos((y * Math.PI) / 180)]
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)]
  const [halfWidth, halfHeight] = [((xmax - xmin) / 2) * longitudeScale, (ymax - ymin) / 2]
  const corners = [
    [-halfWidth, -halfHeight],
    [halfWidth, -halfHeight],
    [halfWidth, halfHeight],
    [-halfWidth, halfHeight],
  ] as [number, number][]
  return corners.map(([right, up]) => [
    x + (right * cos - up * sin) / longitudeScale,
    y + right * sin + up * cos,
  ])
}

function boxAround(corners: Position[]): KMLOverlay['box'] {
  const [xs, ys] = [corners.map(([x]) => x!), corners.map(([, y]) => y!)]
  return { xmin: Math.min(...xs), ymin: Math.min(...ys), xmax: Math.max(...xs), ymax: Math.max(...ys) }
}

function readData(placemark: Element): Record<string, string> {
  const extended = child(placemark, 'ExtendedData')
  if (!extended) return {}
  const plain = children(extended, 'Data').map((data) => [
    data.getAttribute('name') ?? '',
    textOf(data, 'value'),
  ])
  const typed = children(extended, 'SchemaData').flatMap((schema) =>
    children(schema, 'SimpleData').map((data) => [data.getAttribute('name') ?? '', data.textContent!.trim()]),
  )
  return Object.fromEntries([...plain, ...typed])
}

function readTime(element: Element): KMLTime | null {
  const moment = textOf(child(element, 'TimeStamp'), 'when')
  const span = child(element, 'TimeSpan')
  const [start, end] = moment ? [moment, moment] : [textOf(span, 'begin'), textOf(span, 'end')]
  const [from, to] = [readMoment(start), readMoment(end)]
  return Number.isFinite(from) || Number.isFinite(to) ? [numberOrNull(from), numberOrNull(to)] : null
}

function numberOrNull(value: number): number | null {
  return Number.isFinite(value) ? value : null
}
