import type { ValueFormat } from 'corvane/layers/fieldText'
import type { FieldInfo } from 'kesto/utils/fields'

/** A column as it is configured; without `show` it is shown. */
export interface FieldRecord extends FieldInfo {
  show?: boolean
  format?: ValueFormat | null
  /** Marks the field that the rows are told apart by: it is read even where it isn't shown. */
  _pk?: boolean
}

/** A layer or a table that the widget offers. */
export interface LayerEntry {
  name: string
  id: string
  /** Whether it has a tab when the widget opens. */
  show: boolean
  layer: {
    url?: string
    /** In the order of the columns; without them the layer's own fields are shown. */
    fields?: FieldRecord[]
  }
}

/** Of an entry that says no more than which layer it is for, the rest is as the map has it. */
export type StoredEntry = Pick<LayerEntry, 'id'> & Partial<LayerEntry>

export interface AttributeTableConfig {
  layerInfos?: StoredEntry[]
  hideExportButton?: boolean
  filterByMapExtent?: boolean
  initiallyExpand?: boolean
}

/** What the web map says of a layer's pop-up. */
export interface PopupInfo {
  /** Markup of the author's own, in place of a list of fields. */
  description?: string | null
  fieldInfos?: { fieldName: string; label?: string; visible?: boolean; format?: ValueFormat | null }[] | null
}
