import { child, children, rootOf, textOf } from '../xml'
import shapesIn, { type KMLShape } from './shapes'
import Styles, { colorOf, type KMLStyle } from './styles'

export interface KMLPlacemark {
  id: number
  /** The document's own name for it. */
  xmlId: string
  name: string
  /** Markup as it came. */
  description: string
  snippet: string
  visible: boolean
  folder: number
  shapes: KMLShape[]
  style: KMLStyle
  data: Record<string, string>
  time: [start: number | null, end: number | null] | null
}

export interface KMLFolder {
  id: number
  name: string
  description: string
  visible: boolean
  /** -1 at the top. */
  parent: number
}

export interface KMLOverlay {
  id: number
  name: string
  href: string
  opacity: number
  visible: boolean
  folder: number
  /** Degrees. */
  box: { xmin: number; ymin: number; xmax: number; ymax: number }
}

export interface KMLLink {
  id: number
  name: string
  href: string
  visible: boolean
  folder: number
  /** Seconds after which it is read again; 0 is never. */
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
 * Reads a KML document, or adds one that another links to in the folder of that link. Addresses in it come out
 * complete, by way of `resolve`. Documents found in the wild leave out the namespace or mix versions, so
 * elements are known by their local names.
 */
export default function parseKML(
  text: string,
  resolve: (href: string) => string,
  result = emptyDocument(),
  folder = -1,
  otherStyles?: ReadonlyMap<string, Styles>,
): KMLDocument {
  const root = rootOf(text)
  if (root?.localName !== 'kml') throw new Error('This is no KML document.')
  const document = child(root, 'Document')
  result.name ||= textOf(document, 'name')
  result.description ||= textOf(document, 'description')
  readFolder(document ?? root, folder, result, new Styles(root, resolve, otherStyles), resolve)
  return result
}

function readFolder(
  parent: Element,
  folder: number,
  result: KMLDocument,
  styles: Styles,
  resolve: (href: string) => string,
): void {
  const { folders, placemarks, overlays, links } = result
  for (const element of parent.children) {
    const common = {
      id: folders.length + placemarks.length + overlays.length + links.length,
      name: textOf(element, 'name'),
      visible: textOf(element, 'visibility') !== '0',
      folder,
    }
    switch (element.localName) {
      case 'Document':
      case 'Folder': {
        const { id, name, visible } = common
        folders.push({ id, name, visible, parent: folder, description: textOf(element, 'description') })
        readFolder(element, id, result, styles, resolve)
        break
      }
      case 'Placemark': {
        const shapes = shapesIn(element)
        if (!shapes.length) break
        placemarks.push({
          ...common,
          xmlId: element.id,
          description: textOf(element, 'description'),
          snippet: textOf(element, 'Snippet') || textOf(element, 'snippet'),
          shapes,
          style: styles.of(element),
          data: dataOf(element),
          time: timeOf(element),
        })
        break
      }
      case 'GroundOverlay': {
        const href = textOf(child(element, 'Icon'), 'href')
        const box = boxOf(child(element, 'LatLonBox'))
        const opacity = (colorOf(textOf(element, 'color'))?.[3] ?? 255) / 255
        if (box && href) overlays.push({ ...common, href: resolve(href), opacity, box })
        break
      }
      case 'NetworkLink': {
        const link = child(element, 'Link') ?? child(element, 'Url')
        const href = textOf(link, 'href')
        const refreshes = textOf(link, 'refreshMode') === 'onInterval'
        const refreshInterval = refreshes ? Number(textOf(link, 'refreshInterval')) || 4 : 0
        if (href) links.push({ ...common, href: resolve(href), refreshInterval })
      }
    }
  }
}

function boxOf(element: Element | null): KMLOverlay['box'] | null {
  if (!element) return null
  const [xmin, ymin, xmax, ymax] = ['west', 'south', 'east', 'north'].map((name) =>
    Number(textOf(element, name)),
  ) as [number, number, number, number]
  // One over the date line ends west of where it begins.
  return { xmin, ymin, xmax: xmax < xmin ? xmax + 360 : xmax, ymax }
}

function dataOf(placemark: Element): Record<string, string> {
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

function timeOf(placemark: Element): KMLPlacemark['time'] {
  const moment = textOf(child(placemark, 'TimeStamp'), 'when')
  const span = child(placemark, 'TimeSpan')
  const [start, end] = moment ? [moment, moment] : [textOf(span, 'begin'), textOf(span, 'end')]
  const [from, to] = [Date.parse(start), Date.parse(end)]
  return Number.isFinite(from) || Number.isFinite(to) ? [numberOrNull(from), numberOrNull(to)] : null
}

function numberOrNull(value: number): number | null {
  return Number.isFinite(value) ? value : null
}
