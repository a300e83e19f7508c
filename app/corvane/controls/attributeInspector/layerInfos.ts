import type Control from 'toolkit/Control'
import type FeatureLayer from '../../layers/FeatureLayer'
import type FeatureType from '../../layers/FeatureType'
import type Field from '../../layers/Field'
import type { ValueFormat } from '../../layers/fieldText'

/** The possible editors for a text field. */
export const stringOptions = { textBox: 'textbox', textArea: 'textarea', richText: 'richtext' } as const
export type StringOption = (typeof stringOptions)[keyof typeof stringOptions]

export interface FieldInfo {
  fieldName: string
  /** By default, the field's alias. */
  label?: string
  isEditable?: boolean
  tooltip?: string
  stringFieldOption?: StringOption
  /** The tools of a rich text, by editing command; "|" between groups. */
  richTextPlugins?: string[]
  /** If it has `time`, or a date format that includes the time, the user can edit that, too. */
  format?: (ValueFormat & { time?: boolean }) | null
  /** Replaces the inspector's own editor for this value. */
  customField?: Control | HTMLElement | null
  /** Set by the inspector. */
  field?: Field
}

export interface LayerInfo {
  featureLayer: FeatureLayer
  /** The fields to show, in this order. By default, all that aren't hidden. */
  fieldInfos?: FieldInfo[]
  isEditable?: boolean
  showAttachments?: boolean
  showDeleteButton?: boolean
  hideFields?: string[]
  /** Text fields that contain markup. */
  htmlFields?: string[]
  showObjectID?: boolean
  showGlobalID?: boolean
  /** The user whose rights apply. By default, the one who is signed in to the service. */
  userId?: string
  /** Whether to leave out the layer. */
  disableAttributeUpdate?: boolean
  /** These are set by the inspector. */
  typeIdField?: string | null
  layerId?: number | null
  types?: FeatureType[]
}

/** Fills in what the caller left out, using the layer's description. */
export function addDefaults(info: LayerInfo): void {
  const { featureLayer: layer, fieldInfos = [] } = info
  const isListed = (name: string) => fieldInfos.some(({ fieldName }) => fieldName === name)
  const hidden = new Set(info.hideFields)
  const htmlFields = (info.htmlFields ??= [])
  if (layer.globalIdField && !info.showGlobalID && !isListed(layer.globalIdField))
    hidden.add(layer.globalIdField)
  if (layer.objectIdField && !info.showObjectID && !isListed(layer.objectIdField))
    hidden.add(layer.objectIdField)
  info.hideFields = [...hidden]
  info.showAttachments = info.showAttachments !== false && layer.hasAttachments
  info.isEditable = info.isEditable !== false && layer.isEditable()
  const { typeIdField, layerId, types } = layer
  Object.assign(info, { typeIdField, layerId, types })

  const infos: FieldInfo[] = fieldInfos.length
    ? fieldInfos
    : layer.fields.flatMap(({ name }) => (hidden.has(name) ? [] : { fieldName: name }))
  info.fieldInfos = infos.flatMap((fieldInfo) => {
    const field = layer.fields.find(({ name }) => name === fieldInfo.fieldName)
    const option = htmlFields.includes(fieldInfo.fieldName) ? stringOptions.richText : stringOptions.textBox
    return field ? { ...fieldInfo, field, stringFieldOption: fieldInfo.stringFieldOption ?? option } : []
  })
}

/** The fields for who created or edited a feature, and when. The inspector shows them in a sentence instead. */
export function trackingFieldsOf({ editFieldsInfo }: FeatureLayer): string[] {
  const { creatorField, creationDateField, editorField, editDateField } = editFieldsInfo ?? {}
  return [creatorField, creationDateField, editorField, editDateField].filter((name) => name != null)
}
