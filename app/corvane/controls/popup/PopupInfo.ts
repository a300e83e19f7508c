import type { ValueFormat } from '../../layers/fieldText'

/** A web map's description of a layer's pop-up. `{FIELD}` in its texts stands for a feature's value. */
export interface PopupInfo {
  title?: string | null
  /** HTML that replaces the list of fields. */
  description?: string | null
  fieldInfos?: PopupFieldInfo[]
  mediaInfos?: PopupMediaInfo[]
  showAttachments?: boolean
  layerOptions?: { showNoDataRecords?: boolean; [key: string]: unknown }
  [key: string]: unknown
}

export interface PopupFieldInfo {
  fieldName: string
  label?: string
  visible?: boolean
  isEditable?: boolean
  tooltip?: string
  format?: ValueFormat | null
  stringFieldOption?: string
}

export interface PopupMediaInfo {
  type: 'image' | 'piechart' | 'barchart' | 'columnchart' | 'linechart'
  title?: string
  caption?: string
  value: {
    sourceURL?: string
    linkURL?: string
    /** The fields with a chart's values, and the field that they are divided by. */
    fields?: string[]
    normalizeField?: string | null
  }
}
