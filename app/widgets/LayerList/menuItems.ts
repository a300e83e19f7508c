/*
 * Chooses a layer's menu entries from its type and place in the tree, without waiting for a
 * service. getMenuItems filters a fixed order of keys, and linksOf supplies the HTML for the "url"
 * entry. Separators are all kept, so callers have to deal with them: PopupMenu ignores them when
 * it looks for items, and denyItems hides the superfluous ones.
 */
import type Layer from 'corvane/layers/layer'
import type { DropMenuItem } from 'kesto/controls/DropMenu'
import type LayerInfo from 'kesto/LayerInfos/LayerInfo'
import portalUrlUtils from 'kesto/portalUrlUtils'
import type { Texts } from 'toolkit/i18n'
import { safeUrl } from 'toolkit/links'
import make from 'toolkit/make'

/**
 * The order on screen. The keys also appear in PopupMenuInfo and PopupMenu, so rename them
 * together.
 */
const order = [
  ...['zoomto', 'transparency', 'separator', 'controlPopup', 'separator', 'moveup', 'movedown'],
  ...['separator', 'table', 'separator', 'url'],
]

/**
 * "url" is absent because its label is markup. The text for "controlPopup" is only a start value,
 * which PopupMenu replaces according to the popup's state.
 */
const textKeys: Record<string, string> = {
  zoomto: 'itemZoomTo',
  transparency: 'itemTransparency',
  controlPopup: 'enablePopup',
  moveup: 'itemMoveUp',
  movedown: 'itemMoveDown',
  table: 'itemToAttributeTable',
}

/** The menu items for a layer's type. Some types have none. */
export function getMenuItems(layerInfo: LayerInfo, nls: Texts, portalUrl = ''): DropMenuItem[] {
  const { isTable, originOperLayer } = layerInfo
  const { mapService, wms, selfType } = originOperLayer
  // These layers are drawn in one image with others.
  const sharesImage = !!(mapService || wms)
  const hasFeatures = !isTable && !wms && layerInfo.isLeaf()
  const links = wms ? [] : linksOf(layerInfo, nls, portalUrl)
  // For example, a leaf inside a map service gets "controlPopup" and "table", but no
  // "transparency", and "zoomto" only if its selfType is "mapservice_dynamic".
  const available: Record<string, boolean> = {
    zoomto: !isTable && (!sharesImage || selfType === 'mapservice_dynamic'),
    transparency: !isTable && !sharesImage,
    controlPopup: hasFeatures,
    moveup: layerInfo.isRootLayer(),
    movedown: layerInfo.isRootLayer(),
    table: isTable || hasFeatures,
    url: links.length > 0,
  }
  // A table that isn't a root layer and has no links yields three separators, "table" and another
  // separator.
  return order
    .filter((key) => key === 'separator' || available[key])
    .map((key) => ({ key, label: key === 'url' ? links.join('') : String(nls[textKeys[key] ?? ''] ?? '') }))
}

/** Links to a layer's description, details, or file, as HTML. */
function linksOf(layerInfo: LayerInfo, nls: Texts, portalUrl: string): string[] {
  const { layerObject, originOperLayer } = layerInfo
  // Layers of a collection have no links of their own.
  if (originOperLayer.collection) return []
  const { isFile, kind } = layerObject as Partial<Layer>
  const url = toWebUrl(layerInfo.getUrl())
  // Using set replaces a parameter that the address already has, so it isn't sent twice.
  if (url && kind === 'wms') {
    url.searchParams.set('service', 'WMS')
    url.searchParams.set('request', 'GetCapabilities')
  }
  const { itemId } = originOperLayer
  const itemUrl = itemId ? toWebUrl(portalUrlUtils.getItemDetailsPageUrl(portalUrl, itemId)) : null
  // A file's address is offered as a download instead of a description. The details link depends
  // only on the item's id.
  return [
    isFile ? null : createLink(url, nls.itemDesc),
    createLink(itemUrl, nls.itemShowItemDetails),
    isFile ? createLink(url, nls.itemDownload) : null,
  ].filter((markup) => markup !== null)
}

/**
 * Relative addresses are resolved against the page. Other schemes, such as "blob:", give null and
 * therefore no link.
 */
function toWebUrl(href?: string): URL | null {
  const safeHref = safeUrl(href)
  const url = safeHref ? new URL(safeHref, document.baseURI) : null
  return url && /^https?:$/.test(url.protocol) ? url : null
}

function createLink(url: URL | null, textContent: unknown): string | null {
  if (!url) return null
  const properties = {
    href: url.href,
    target: '_blank',
    textContent: String(textContent),
    role: 'menuitem',
    tabIndex: -1,
  }
  // Serializing the element escapes the label, so a "<" in it stays text when the markup is
  // inserted.
  return make('a', 'menu-item-description', properties).outerHTML
}
