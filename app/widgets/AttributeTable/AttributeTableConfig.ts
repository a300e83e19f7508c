import type { ValueFormat } from 'corvane/layers/fieldText'
import type { FieldInfo } from 'kesto/utils/fields'

/** A configured column. It is visible unless `show` is false. */
export interface FieldRecord extends FieldInfo {
  show?: boolean
  format?: ValueFormat | null
  /** Marks the field that identifies the rows. It is read even if its column is hidden. */
  _pk?: boolean
}

/** A layer or a table that the widget offers. */
export interface LayerEntry {
  name: string
  id: string
  /** Whether the layer has a tab when the widget opens. */
  show: boolean
  layer: {
    url?: string
    /** The columns, in order. If missing, the layer's own fields are shown. */
    fields?: FieldRecord[]
  }
}

/** A stored entry. It may contain only the ID, and the map provides the rest. */
export type StoredEntry = Pick<LayerEntry, 'id'> & Partial<LayerEntry>

export interface AttributeTableConfig {
  layerInfos?: StoredEntry[]
  hideExportButton?: boolean
  filterByMapExtent?: boolean
  initiallyExpand?: boolean
}

/** A layer's pop-up settings in the web map. */
export interface PopupInfo {
  /** HTML by the author, which replaces the list of fields. */
  description?: string | null
  fieldInfos?: { fieldName: string; label?: string; visible?: boolean; format?: ValueFormat | null }[] | null
}
