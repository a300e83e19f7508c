import type Control from 'toolkit/Control'
import type FeatureLayer from '../../layers/FeatureLayer'
import type FeatureType from '../../layers/FeatureType'
import type Field from '../../layers/Field'
import type { ValueFormat } from '../../layers/fieldText'

/** The kinds of editors that a text may have. */
export const stringOptions = { textBox: 'textbox', textArea: 'textarea', richText: 'richtext' } as const
export type StringOption = (typeof stringOptions)[keyof typeof stringOptions]

export interface FieldInfo {
  fieldName: string
  /** Without it the field's alias. */
  label?: string
  isEditable?: boolean
  tooltip?: string
  stringFieldOption?: StringOption
  /** The tools of a rich text, by editing command; "|" between groups. */
  richTextPlugins?: string[]
  /** With `time`, or a date's format that has one, it is edited, too. */
  format?: (ValueFormat & { time?: boolean }) | null
  /** What the value is edited with in place of one of the inspector's own editors. */
  customField?: Control | HTMLElement | null
  /** The inspector's to set. */
  field?: Field
}

export interface LayerInfo {
  featureLayer: FeatureLayer
  /** What is shown, in this order; without it every field that isn't hidden. */
  fieldInfos?: FieldInfo[]
  isEditable?: boolean
  showAttachments?: boolean
  showDeleteButton?: boolean
  hideFields?: string[]
  /** Texts that hold markup. */
  htmlFields?: string[]
  showObjectID?: boolean
  showGlobalID?: boolean
  /** Who asks for the right to edit; without it, who is signed in at the service. */
  userId?: string
  /** Leaves the layer out. */
  disableAttributeUpdate?: boolean
  /** These are the inspector's to set. */
  typeIdField?: string | null
  layerId?: number | null
  types?: FeatureType[]
}

/** Fills in what the layer knows and the caller left open. */
export function complete(info: LayerInfo): void {
  const { featureLayer: layer, fieldInfos = [] } = info
  const isNamed = (name: string) => fieldInfos.some(({ fieldName }) => fieldName === name)
  const hidden = new Set(info.hideFields)
  const html = (info.htmlFields ??= [])
  if (layer.globalIdField && !info.showGlobalID && !isNamed(layer.globalIdField))
    hidden.add(layer.globalIdField)
  if (layer.objectIdField && !info.showObjectID && !isNamed(layer.objectIdField))
    hidden.add(layer.objectIdField)
  info.hideFields = [...hidden]
  info.showAttachments = info.showAttachments !== false && layer.hasAttachments
  info.isEditable = info.isEditable !== false && layer.isEditable()
  const { typeIdField, layerId, types } = layer
  Object.assign(info, { typeIdField, layerId, types })

  const given: FieldInfo[] = fieldInfos.length
    ? fieldInfos
    : layer.fields.flatMap(({ name }) => (hidden.has(name) ? [] : { fieldName: name }))
  info.fieldInfos = given.flatMap((one) => {
    const field = layer.fields.find(({ name }) => name === one.fieldName)
    const option = html.includes(one.fieldName) ? stringOptions.richText : stringOptions.textBox
    return field ? { ...one, field, stringFieldOption: one.stringFieldOption ?? option } : []
  })
}

/** What the service notes by itself is told in a sentence, not in boxes. */
export function trackingFieldsOf({ editFieldsInfo }: FeatureLayer): string[] {
  const { creatorField, creationDateField, editorField, editDateField } = editFieldsInfo ?? {}
  return [creatorField, creationDateField, editorField, editDateField].filter((name) => name != null)
}
