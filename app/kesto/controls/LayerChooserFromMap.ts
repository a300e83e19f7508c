import type CorvaneMap from 'corvane/map'
import Control from 'toolkit/Control'
import settleWithin from 'toolkit/settleWithin'
import type LayerInfo from '../LayerInfos/LayerInfo'
import LayerInfos from '../LayerInfos/LayerInfos'
import showFailure from '../utils/showFailure'
import { applyWidgetOptions, type WidgetOptions } from '../utils/widgetOptions'
import Tree, { type CheckTreeItem, type TreeNode } from './_Tree'
import './css/layerChooserFromMap.css'
import findLayer, { type FoundLayer } from './layerChooser/findLayer'
import iconOf from './layerChooser/iconOf'
import {
  andCombineFilters,
  createFeaturelayerFilter,
  createFilterByLayerType,
  createImageServiceLayerFilter,
  createQueryableLayerFilter,
  type LayerFilter,
} from './layerChooser/layerFilters'
import TreeModel from './TreeModel'

export type { LayerFilter } from './layerChooser/layerFilters'

export interface LayerChooserOptions extends WidgetOptions {
  /** Whether more than one layer can be selected. */
  multiple?: boolean
  /** The map and the item that it was created from. */
  createMapResponse?: { map: CorvaneMap; itemInfo: unknown } | null
  /** The types of layers that can be selected; all by default. */
  showLayerTypes?: string[]
  filter?: LayerFilter
}

export interface LayerChooserItem {
  layerInfo: LayerInfo
  name: string
  /** Empty for a layer whose features are in the page. */
  url: string
}

export interface LayerItem extends CheckTreeItem {
  layerInfo: LayerInfo
  layerType: string
}

interface Events {
  /** Fires after the click has changed the selection. */
  'tree-click': [item: LayerItem, node: TreeNode<LayerItem>, event: Event]
}

const template = `
<div>
  <p class="notice" role="status" hidden data-attach-point="noticeNode"></p>
  <div class="layers" data-attach-point="layersNode"></div>
</div>`

/** Milliseconds to wait for all layers. Slower ones are added once they have loaded. */
const timeout = 2000

/** Lets the user select layers and tables of the map. Branches without selectable layers are left out. */
export default class LayerChooserFromMap extends Control<Events> {
  static createFilterByLayerType = createFilterByLayerType
  static createFeaturelayerFilter = createFeaturelayerFilter
  static createImageServiceLayerFilter = createImageServiceLayerFilter
  static createQueryableLayerFilter = createQueryableLayerFilter
  static andCombineFilters = andCombineFilters

  declaredClass = 'kesto.controls.LayerChooserFromMap'
  multiple: boolean
  createMapResponse: LayerChooserOptions['createMapResponse']
  showLayerTypes: string[]
  filter: LayerFilter
  tree?: Tree<LayerItem>

  constructor(options: LayerChooserOptions = {}, node?: HTMLElement | string | null) {
    super({ template, baseClass: 'kesto-basic-layer-chooser-from-map' }, node)
    applyWidgetOptions(this, options)
    this.multiple = options.multiple ?? false
    this.createMapResponse = options.createMapResponse
    this.showLayerTypes = options.showLayerTypes ?? []
    this.filter = options.filter ?? createFilterByLayerType()
  }

  override startup(): void {
    if (this.started) return
    super.startup()
    this.listLayers()
  }

  getSelectedItems(): LayerChooserItem[] {
    return (this.tree?.getSelectedItems() ?? []).map((item) => this.getHandledItem(item))
  }

  getHandledItem({ layerInfo }: LayerItem): LayerChooserItem {
    return { layerInfo, name: layerInfo.title ?? '', url: layerInfo.layerObject.url ?? '' }
  }

  /** Runs after each click, before "tree-click". Owners can replace this. */
  _onTreeClick(_item: LayerItem, _node: TreeNode<LayerItem>, _event: Event): void {}

  /** Lists the layers that the map has now. Nothing is selected then. */
  listLayers(): void {
    let failures = 0
    const onFailure = (layerInfo: LayerInfo, error: unknown) => {
      console.warn(`The layer "${layerInfo.title}" can't be listed.`, error)
      failures++
    }
    const request = async () => {
      const criteria = { filter: this.filter, types: this.showLayerTypes, onFailure }
      const layers = (await this.getLayerInfos()).map((info) => findLayer(info, criteria))
      await settleWithin(timeout, layers)
      return layers
    }
    const show = (layers: Promise<FoundLayer | null>[]) => {
      const tree = this.makeTree()
      const isCurrent = () => this.tree === tree && !this.destroyed
      for (const layer of layers)
        void layer.then((found) => found && isCurrent() && this.addLayer(tree.model, found))
      this.showNotice('late')
      void Promise.all(layers).then((found) => {
        if (isCurrent()) this.showNotice(failures ? 'failed' : found.some(Boolean) ? null : 'none')
      })
    }
    void this.load(request, show, this.attached('layersNode'))
  }

  private async getLayerInfos(): Promise<LayerInfo[]> {
    if (!this.createMapResponse) return []
    const { map, itemInfo } = this.createMapResponse
    const layerInfos = await LayerInfos.getInstance(map, itemInfo)
    return [...layerInfos.getLayerInfoArray(), ...layerInfos.getTableInfoArray()]
  }

  private makeTree(): Tree<LayerItem> {
    this.tree?.destroy()
    const root = { id: 'root' } as LayerItem
    const tree = new Tree<LayerItem>({
      model: new TreeModel(root),
      multiple: this.multiple,
      label: kestoNls.layerChooserFromMap.layers,
      getIcon: ({ layerInfo, layerType }, isOpen) => iconOf(layerInfo, layerType, isOpen),
      onClick: (item, node, event) => {
        this._onTreeClick(item, node, event)
        this.emit('tree-click', item, node, event)
      },
    })
    this.tree = this.own(tree).placeAt(this.attached('layersNode'))
    tree.startup()
    return tree
  }

  private addLayer(model: TreeModel<LayerItem>, found: FoundLayer, parent?: string): void {
    const { layerInfo, layerType, sublayers } = found
    // Layers and tables of the map can have the same ID, so use the position instead.
    const id = `${parent ?? ''}/${model.getChildren(parent ? model.get(parent)! : model.root).length}`
    model.add({ id, parent, layerInfo, layerType, name: layerInfo.title, isLeaf: !sublayers })
    for (const layer of sublayers ?? []) this.addLayer(model, layer, id)
  }

  /** Shows a notice if layers are still loading, if some failed, or if there are none. */
  private showNotice(state: 'late' | 'failed' | 'none' | null): void {
    const notice = this.attached('noticeNode')
    const text = state ? kestoNls.layerChooserFromMap[state] : ''
    showFailure(notice, state === 'failed' ? text : '', () => this.listLayers())
    if (state === 'failed') return
    notice.hidden = !text
    notice.textContent = text
  }
}
