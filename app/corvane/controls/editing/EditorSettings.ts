import config from '../../config'
import type InfoWindowBase from '../../InfoWindowBase'
import type FeatureLayer from '../../layers/FeatureLayer'
import type CorvaneMap from '../../map'
import { areClicksTaken } from '../../map/takeClicks'
import type GeometryService from '../../tasks/GeometryService'
import Draw from '../../toolbars/draw'
import Edit from '../../toolbars/edit'
import type UndoManager from '../../undoManager'
import type AttributeInspector from '../AttributeInspector'
import type { LayerInfo as InspectorLayerInfo } from '../AttributeInspector'
import type { CreateOptions } from './drawTools'
import type Editor from './Editor'
import isTextLayer from './flows/isTextLayer'
import type TemplatePicker from './TemplatePicker'

export interface LayerInfo extends InspectorLayerInfo {
  /** Prevents users from moving and reshaping the layer's features. */
  disableGeometryUpdate?: boolean
}

/** The caller's options. The editor adds the defaults to the same object, and passes it to its tools. */
export interface EditorOptions {
  map: CorvaneMap
  layerInfos: LayerInfo[]
  templatePicker?: TemplatePicker
  attributeInspector?: AttributeInspector
  /** Shows the values of features. Defaults to the map's info window. */
  infoWindow?: InfoWindowBase
  drawToolbar?: Draw
  editToolbar?: Edit
  toolbarVisible?: boolean
  toolbarOptions?: Partial<ToolbarOptions>
  createOptions?: Partial<CreateOptions>
  /** The maximum distance between a click and a feature that it selects, in pixels. Defaults to 3. */
  singleSelectionTolerance?: number
  /** How many edits can be undone. Defaults to 10. */
  maxUndoRedoOperations?: number
  enableUndoRedo?: boolean
  undoManager?: UndoManager
  geometryService?: GeometryService
  datePackage?: unknown
  /** The maximum length of template names in the editor's own picker. */
  typesCharacterLimit?: number
}

export interface ToolbarOptions {
  reshapeVisible: boolean
  cutVisible: boolean
  mergeVisible: boolean
}

export default interface EditorSettings extends Omit<EditorOptions, 'createOptions' | 'toolbarOptions'> {
  infoWindow: InfoWindowBase
  drawToolbar: Draw
  editToolbar: Edit
  toolbarVisible: boolean
  toolbarOptions: ToolbarOptions
  createOptions: CreateOptions
  singleSelectionTolerance: number
  maxUndoRedoOperations: number
  editor: Editor
  /** Whether the info window has buttons to page through features. */
  usePopup: boolean
  /** The layers that have loaded. */
  layers: FeatureLayer[]
  /** User names by layer ID. */
  userIds: Record<string, string | undefined>
  /** By layer ID, whether users can add features, but not change them. */
  createOnlyLayer: Record<string, boolean>
}

/** Adds the defaults to the caller's object. */
export function addDefaults(options: EditorOptions, editor: Editor): EditorSettings {
  const { map, createOptions, toolbarOptions, infoWindow = map.infoWindow } = options
  const { defaults } = config
  const geometryService = options.geometryService ?? defaults.geometryService
  defaults.geometryService ??= geometryService
  return Object.assign(options, {
    drawToolbar: options.drawToolbar ?? new Draw(map, { node: editor.domNode }),
    editToolbar:
      options.editToolbar ??
      new Edit(map, {
        textSymbolEditorHolder: editor.domNode,
        isSuspended: () => areClicksTaken(map) && !editor._mapClickHandler?.isActive,
      }),
    toolbarVisible: options.toolbarVisible ?? false,
    toolbarOptions: { reshapeVisible: false, cutVisible: false, mergeVisible: false, ...toolbarOptions },
    createOptions: {
      polylineDrawTools: [Draw.POLYLINE],
      polygonDrawTools: [Draw.POLYGON],
      editAttributesImmediately: true,
      ...createOptions,
    },
    singleSelectionTolerance: options.singleSelectionTolerance || 3,
    maxUndoRedoOperations: options.maxUndoRedoOperations || 10,
    editor,
    infoWindow,
    usePopup: '_setPagerCallbacks' in infoWindow,
    layers: [],
    userIds: {},
    createOnlyLayer: {},
    geometryService,
  })
}

/** Adds the layers that have loaded, and determines what users can do with them. */
export function prepareLayers(settings: EditorSettings): void {
  const { layerInfos, layers, createOnlyLayer } = settings
  updateUserIds(settings)
  for (const info of layerInfos) {
    const { featureLayer: layer } = info
    if (!layer.loaded) continue
    layers.push(layer)
    const { canCreate, canUpdate } = layer.getEditCapabilities()
    createOnlyLayer[layer.id] = canCreate && !canUpdate
    // These texts are edited on the map, not in a form.
    if (!layer.url && isTextLayer(layer)) info.disableAttributeUpdate = true
  }
}

/** Updates the user of each layer: the one that the caller specified, or else the one who is signed in. */
export function updateUserIds({ layerInfos, userIds }: EditorSettings): void {
  for (const { featureLayer: layer, userId } of layerInfos)
    userIds[layer.id] = userId || layer.credential?.userId
}
