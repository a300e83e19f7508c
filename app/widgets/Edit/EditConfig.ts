export interface FieldEntry {
  fieldName: string
  label?: string
  visible?: boolean
  /** Null for a key that nobody can edit. */
  isEditable?: boolean | null
}

export interface LayerEntry extends Record<string, unknown> {
  /** By its id on the map; without one, by its address. Title and address tell it on another map. */
  featureLayer: { id?: string; title?: string; url?: string | null }
  /** The shapes of its features stay as they are. */
  disableGeometryUpdate?: boolean
  /** What is shown of a feature, in this order; all that the web map shows, without it. */
  fieldInfos?: FieldEntry[]
}

export interface EditorConfig extends Record<string, unknown> {
  /** None: nothing can be edited; an empty list: every layer that allows it. */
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
