import type Handle from 'toolkit/Handle'
import { substitute } from '../../../lang'
import FeatureLayer from '../../../layers/FeatureLayer'
import { type LayerDefinitionJSON, readDefinition } from '../../../layers/features/description'
import analysis from '../../../nls/analysis'
import { secure } from '../../../orlune/sharingUrl'
import { appendPath } from '../../../urlUtils'
import type { PortalItem } from '../../browseItems/ItemPortal'
import type Select from '../form/Select'
import addBrowseAnalysisDialog, { type BrowseDialog } from './addBrowseAnalysisDialog'
import type ToolControl from './ToolControl'
import getAnalysisTexts from './texts'

/** An entry for a portal's layer among those of the map: its description, with the layer itself in `lyr`. */
export type ReadyToUseLayer = Partial<FeatureLayer> &
  LayerDefinitionJSON & {
    itemId: string
    title: string
    analysisReady: true
    lyr: FeatureLayer
    linfo: LayerDefinitionJSON
  }

const browseValue = 'browse'

/** Lets the user also select the portal's ready-to-use layers, once the user has signed in. */
export async function addReadyToUseLayerOption(widget: ToolControl, selects: Select[] = []): Promise<void> {
  if (!widget.get('showReadyToUseLayers')) return
  const isSignedIn = await widget.signInPromise.then(
    () => true,
    () => false,
  )
  if (!isSignedIn || widget.destroyed) return
  const isFirst = !widget._browsedlg
  const dialog = (widget._browsedlg ??= addBrowseAnalysisDialog({ widget })!)
  const { browseItems } = dialog
  if (isFirst)
    browseItems.on('select-change', ({ selection }) =>
      widget._handleBrowseItemsSelect?.({ selection, layersSelect: dialog.layersSelect }),
    )
  dialog.on('hide', () => {
    browseItems._closePopup()
    for (const select of selects) if (select.value === browseValue) select.reset()
  })
  for (const select of selects) {
    select.addOption([
      { type: 'separator', value: '', label: '' },
      { value: browseValue, label: getAnalysisTexts().browseAnalysisTitle },
    ])
    select.on('change', ({ value }) => {
      if (value !== browseValue) return
      dialog.layersSelect = select
      dialog.show()
    })
  }
}

export interface AddLayerOptions {
  item: PortalItem
  layersSelect: Select
  /** The layers that the select offers, in the order of its options. */
  layers: unknown[]
  browseDialog: BrowseDialog
  widget: ToolControl
  /** The value of the first layer's option. */
  posIncrement?: number
}

/** Creates a layer from a portal's item, adds it to the tool's layers, and selects it. */
export async function addAnalysisReadyLayer(
  parameters: AddLayerOptions,
): Promise<LayerDefinitionJSON | undefined> {
  const { item, layersSelect, layers, browseDialog, widget, posIncrement = 0 } = parameters
  if (!item || !layersSelect || !layers || !browseDialog) return
  const { browseItems } = browseDialog
  browseItems._closePopup()
  browseDialog.hide()
  const existingIndex = layers.findIndex(
    (layer) => (layer as ReadyToUseLayer).analysisReady && (layer as ReadyToUseLayer).itemId === item.id,
  )
  if (existingIndex >= 0) {
    addToMap(parameters, layers[existingIndex] as ReadyToUseLayer)
    layersSelect.value = existingIndex + posIncrement
    browseItems.clear()
    return
  }
  const url = appendPath(secure(item.url ?? ''), 0)
  const linfo = await readDefinition(url)
  if (!linfo?.geometryType) throw new Error(substitute(item, analysis.browseLayersDlg.noLayer))
  if (widget.destroyed) return
  const lyr = new FeatureLayer(url, { outFields: ['*'], resourceInfo: linfo })
  const title = (item.title ?? '').replaceAll('_', ' ')
  const entry = {
    ...lyr,
    ...linfo,
    url,
    itemId: item.id,
    title,
    name: title,
    analysisReady: true,
    id: `${item.title}_${linfo.id}`,
    version: linfo.currentVersion,
    lyr,
    linfo,
  } as unknown as ReadyToUseLayer
  lyr.name = title
  const value = layers.length + posIncrement
  const options = layersSelect.getOptions()
  const portalOptions = options.slice(options.findIndex(({ type }) => type === 'separator'))
  layersSelect.removeOption(portalOptions)
  layersSelect.addOption([{ value, label: title }, ...portalOptions])
  layersSelect.value = value
  layers.push(entry)
  addToMap(parameters, entry)
  browseItems.clear()
  return linfo
}

/** Adds the layer to the map if the user wants it there, and fires an event once it has been added. */
function addToMap({ widget, browseDialog }: AddLayerOptions, entry: ReadyToUseLayer): void {
  const { map } = widget
  const { lyr, linfo } = entry
  if (!browseDialog.addlayerCheckBox.checked || (lyr.id && map.getLayer(lyr.id))) return
  const listener: Handle = map.on('layer-add', ({ layer }) => {
    if (layer !== lyr) return
    listener.remove()
    widget.emit('add-ready-to-use-layer', { layer, layerInfo: linfo, item: entry })
  })
  // If the layer can't be read, it is never added, so the tool has to remove the listener.
  widget.own(listener)
  map.addLayer(lyr)
}
