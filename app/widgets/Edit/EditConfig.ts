export interface FieldEntry {
  fieldName: string
  label?: string
  visible?: boolean
  /** Null for a key field that can't be edited. */
  isEditable?: boolean | null
}

export interface LayerEntry extends Record<string, unknown> {
  /** Identifies the layer by its ID, or by its URL if there is no ID. On another map, the title and URL identify it. */
  featureLayer: { id?: string; title?: string; url?: string | null }
  /** Whether users can't change the shapes of the layer's features. */
  disableGeometryUpdate?: boolean
  /** The fields to show, in this order. If missing, the web map's settings apply. */
  fieldInfos?: FieldEntry[]
}

export interface EditorConfig extends Record<string, unknown> {
  /** If missing, no layer can be edited. If empty, all layers that support editing can be. */
  layerInfos?: LayerEntry[]
  toolbarVisible?: boolean
  toolbarOptions?: { mergeVisible?: boolean; cutVisible?: boolean; reshapeVisible?: boolean }
  enableUndoRedo?: boolean
  /** Shows a filter above the templates. */
  useFilterEdit?: boolean
}

export default interface EditConfig extends Record<string, unknown> {
  editor: EditorConfig
}
