import type FeatureLayer from 'corvane/layers/FeatureLayer'
import type { FieldEntry } from '../EditConfig'
import type { WebMapField } from '../utils'

const isKey = (name: string) => /^(globalid|objectid|fid)$/i.test(name)

/** The fields that the author can set up: first the configured ones with their settings, then all others. */
export default function simpleFieldInfos(
  layer: Pick<FeatureLayer, 'fields'>,
  webMapFields: WebMapField[] | null,
  configured: FieldEntry[] = [],
): FieldEntry[] {
  const popupFields = fieldsOfWebMap(webMapFields ?? [])
  const all = popupFields.length ? popupFields : fieldsOfLayer(layer)
  const existing = configured.flatMap((entry) => {
    const field = all.find(({ fieldName }) => fieldName === entry.fieldName)
    if (!field) return []
    const isVisible = popupFields.length ? field.visible || !!field.isEditable : true
    return [{ ...entry, visible: entry.visible ?? isVisible }]
  })
  const names = new Set(existing.map(({ fieldName }) => fieldName))
  return [...existing, ...all.filter(({ fieldName }) => !names.has(fieldName))]
}

function fieldsOfWebMap(fields: WebMapField[]): FieldEntry[] {
  return fields
    .filter(
      ({ fieldName, isEditableOnLayer }) =>
        isEditableOnLayer || (isEditableOnLayer === false && isKey(fieldName)),
    )
    .map(({ fieldName, label, isEditable, visible }) => ({
      fieldName,
      label,
      visible,
      isEditable: isKey(fieldName) && isEditable !== true ? null : isEditable,
    }))
}

function fieldsOfLayer({ fields }: Pick<FeatureLayer, 'fields'>): FieldEntry[] {
  return fields
    .filter(({ name, editable }) => editable || isKey(name))
    .map(({ name, alias, editable }) => ({
      fieldName: name,
      label: alias || name,
      isEditable: isKey(name) && !editable ? null : true,
      visible: true,
    }))
}
