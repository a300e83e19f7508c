import make from 'toolkit/make'
import { escapeHTML } from 'toolkit/template'
import BrowseItems from '../../BrowseItems'
import type { PortalItem } from '../../browseItems/ItemPortal'
import Dialog from '../Dialog'
import type Select from '../form/Select'
import type ToolControl from './ToolControl'
import getAnalysisTexts from './texts'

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
  const texts = getAnalysisTexts()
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
    galleryTemplate: createCardTemplate(texts.addToAnalysis),
    formatItemTitle: formatTitle,
    formatThumbnail: ({ thumbnailUrl }) => {
      const imageUrl = thumbnailUrl || `${browser._portal.staticImagesUrl}/desktopapp.png`
      return `<img class="grid-item galleryThumbnail" alt="" width="120" height="80" src="${escapeHTML(imageUrl)}">`
    },
    class: 'corvaneBrowseAnalysisLayers itemsGallery corvaneFloatLeading',
  })
  const [addLayerLabel, addLayerBox] = createCheckBox('addlayer', texts.addLayer, false)
  const [extentLabel, extentBox] = createCheckBox('extentcheck', texts.withinMapArea, true)
  extentBox.addEventListener('change', () => (browser.useExtent = extentBox.checked))
  const header = make('div', 'options')
  header.append(addLayerLabel, extentLabel)

  const dialog = new Dialog(texts.browseAnalysisTitle)
  dialog.containerNode.append(header, browser.domNode)
  dialog.own(browser)
  // While the dialog is open, the map's extent doesn't change.
  dialog.on('show', () => {
    browser.extent = map.extent
    browser.startup()
  })
  widget.own(dialog)
  return Object.assign(dialog, { browseItems: browser, addlayerCheckBox: addLayerBox, layersSelect: null })
}

const createCardTemplate = (action: string) => `
<div class="grid-item gallery-view galleryNode">
  \${item:_formatThumbnail}
  \${item:_formatItemTitle}
  <div class="galleryLinks" hidden>${escapeHTML(action)}</div>
</div>`

function formatTitle({ title, name }: PortalItem): string {
  const text = escapeHTML((title || name)?.replaceAll('_', ' ') || getAnalysisTexts().noTitle)
  return `<div class="galleryLabelContainer"><span dir="auto">${text}</span></div>`
}

function createCheckBox(name: string, text: string, checked: boolean): [HTMLLabelElement, HTMLInputElement] {
  const box = make('input', '', { type: 'checkbox', name, checked })
  const label = make('label')
  label.append(box, ` ${text}`)
  return [label, box]
}
