import make from 'toolkit/make'
import { escapeHTML } from 'toolkit/template'
import BrowseItems from '../../BrowseItems'
import type { PortalItem } from '../../browseItems/ItemPortal'
import Dialog from '../Dialog'
import type Select from '../form/Select'
import type ToolControl from './ToolControl'
import analysisTexts from './texts'

export interface BrowseDialog extends Dialog {
  browseItems: BrowseItems
  addlayerCheckBox: HTMLInputElement
  /** The list of layers from which the user opened the dialog. */
  layersSelect: Select | null
}

const indent = '\u00a0'.repeat(4)

/** Creates the dialog with the portal's ready-to-use layers. It searches for them when it first opens. */
export default function addBrowseAnalysisDialog({
  widget,
}: {
  widget?: ToolControl | null
}): BrowseDialog | undefined {
  if (!widget) return
  const texts = analysisTexts()
  const { map, portalUrl, portalSelf } = widget
  const browser = new BrowseItems({
    portalUrl,
    self: portalSelf,
    plugin: 'corvane/controls/analysis/PluginAnalysisLayers',
    sortDescending: true,
    pagingLinks: 3,
    itemsPerPage: 6,
    fetchTimeout: 600,
    categoryType: 'tags',
    extent: map.extent,
    useExtent: true,
    selectedCategory: 'boundaries OR places',
    categories: [
      { label: texts.categoryAll, value: 'analysis ready' },
      { label: texts.categoryBoundaries, value: 'boundaries OR places' },
      { label: indent + texts.subCategoryBoundaries, value: 'boundaries' },
      { label: indent + texts.subCategoryPlaces, value: 'places' },
      { label: texts.categoryHexBins, value: 'hex' },
      { label: texts.categoryTransportation, value: 'transportation' },
    ],
    galleryTemplate: card(texts.addToAnalysis),
    formatItemTitle: titleOf,
    formatThumbnail: ({ thumbnailUrl }) => {
      const address = thumbnailUrl || `${browser._portal.staticImagesUrl}/desktopapp.png`
      return `<img class="grid-item galleryThumbnail" alt="" width="120" height="80" src="${escapeHTML(address)}">`
    },
    class: 'corvaneBrowseAnalysisLayers itemsGallery corvaneFloatLeading',
  })
  const [addLayer, isAdded] = checkBox('addlayer', texts.addLayer, false)
  const [withinArea, isWithin] = checkBox('extentcheck', texts.withinMapArea, true)
  isWithin.addEventListener('change', () => (browser.useExtent = isWithin.checked))
  const header = make('div', 'options')
  header.append(addLayer, withinArea)

  const dialog = new Dialog(texts.browseAnalysisTitle)
  dialog.containerNode.append(header, browser.domNode)
  dialog.own(browser)
  // While the dialog is open, the map's extent doesn't change.
  dialog.on('show', () => {
    browser.extent = map.extent
    browser.startup()
  })
  widget.own(dialog)
  return Object.assign(dialog, { browseItems: browser, addlayerCheckBox: isAdded, layersSelect: null })
}

const card = (action: string) => `
<div class="grid-item gallery-view galleryNode">
  \${item:_formatThumbnail}
  \${item:_formatItemTitle}
  <div class="galleryLinks" hidden>${escapeHTML(action)}</div>
</div>`

function titleOf({ title, name }: PortalItem): string {
  const text = escapeHTML((title || name)?.replaceAll('_', ' ') || analysisTexts().noTitle)
  return `<div class="galleryLabelContainer"><span dir="auto">${text}</span></div>`
}

function checkBox(name: string, text: string, checked: boolean): [HTMLLabelElement, HTMLInputElement] {
  const box = make('input', '', { type: 'checkbox', name, checked })
  const label = make('label')
  label.append(box, ` ${text}`)
  return [label, box]
}
