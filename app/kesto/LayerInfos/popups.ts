import PopupTemplate from 'corvane/controls/PopupTemplate'

interface Described {
  name?: string
  displayField?: string | null
  fields?: { name: string; alias?: string; type?: string }[]
}

const hidden = [
  'corvaneFieldTypeGeometry',
  'corvaneFieldTypeBlob',
  'corvaneFieldTypeRaster',
  'corvaneFieldTypeXML',
]

/** A pop-up with all that can be read, for layers that the web map describes none for. */
export function popupTemplateOf(
  { name = '', displayField, fields = [] }: Described,
  title = name,
): PopupTemplate {
  const shown = fields.filter(({ type = '' }) => !hidden.includes(type))
  return new PopupTemplate({
    title: displayField ? `${title}: {${displayField}}` : title,
    fieldInfos: shown.map(({ name: fieldName, alias, type }) => ({
      fieldName,
      label: alias || fieldName,
      visible: type !== 'corvaneFieldTypeOID' && type !== 'corvaneFieldTypeGlobalID',
    })),
  })
}
