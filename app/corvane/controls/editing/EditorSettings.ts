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
import drawsTexts from './flows/drawsTexts'
import type TemplatePicker from './TemplatePicker'

export interface LayerInfo extends InspectorLayerInfo {
  /** The shapes of its features stay as they are. */
  disableGeometryUpdate?: boolean
}

/** What the caller says; the editor completes the same record, and hands it to its tools. */
export interface EditorOptions {
  map: CorvaneMap
  layerInfos: LayerInfo[]
  templatePicker?: TemplatePicker
  attributeInspector?: AttributeInspector
  /** Where the values stand; the map's own without it. */
  infoWindow?: InfoWindowBase
  drawToolbar?: Draw
  editToolbar?: Edit
  toolbarVisible?: boolean
  toolbarOptions?: Partial<ToolbarOptions>
  createOptions?: Partial<CreateOptions>
  /** Pixels around a click in which a feature is found; 3 without it. */
  singleSelectionTolerance?: number
  /** How many edits can be undone; 10 without it. */
  maxUndoRedoOperations?: number
  enableUndoRedo?: boolean
  undoManager?: UndoManager
  geometryService?: GeometryService
  datePackage?: unknown
  /** The longest name of a template, in the editor's own picker. */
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
  /** Whether the map's window has buttons to page with. */
  usePopup: boolean
  /** Those that could be loaded. */
  layers: FeatureLayer[]
  /** By layer id. */
  userIds: Record<string, string | undefined>
  /** By layer id: what is added to it can't be changed any more. */
  createOnlyLayer: Record<string, boolean>
}

/** Completes the caller's record in place. */
export function complete(options: EditorOptions, editor: Editor): EditorSettings {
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
        rests: () => areClicksTaken(map) && !editor._mapClickHandler?.areMine,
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

/** Takes the layers that could be loaded, with what may be done with them. */
export function prepareLayers(settings: EditorSettings): void {
  const { layerInfos, layers, createOnlyLayer } = settings
  takeUsers(settings)
  for (const info of layerInfos) {
    const { featureLayer: layer } = info
    if (!layer.loaded) continue
    layers.push(layer)
    const { canCreate, canUpdate } = layer.getEditCapabilities()
    createOnlyLayer[layer.id] = canCreate && !canUpdate
    // Their texts are typed on the map.
    if (!layer.url && drawsTexts(layer)) info.disableAttributeUpdate = true
  }
}

/** Who edits each layer: whoever the caller names, or is signed in by now. */
export function takeUsers({ layerInfos, userIds }: EditorSettings): void {
  for (const { featureLayer: layer, userId } of layerInfos)
    userIds[layer.id] = userId || layer.credential?.userId
}
