import PopupTemplate from 'corvane/controls/PopupTemplate'
import kindOf from 'corvane/layers/fieldKinds'
import { escapeHTML } from 'toolkit/template'

export interface LayerDescription {
  name?: string
  displayField?: string | null
  fields?: { name: string; alias?: string; type?: string }[]
}

/** Creates a pop-up with all readable fields, for layers that have none in the web map. Names are plain text. */
export function popupTemplateOf(
  { name = '', displayField, fields = [] }: LayerDescription,
  title = name,
): PopupTemplate {
  const heading = escapeHTML(title)
  const readableFields = fields.filter(({ type }) => kindOf(type) !== 'data')
  return new PopupTemplate({
    title: displayField ? `${heading}: {${displayField}}` : heading,
    fieldInfos: readableFields.map(({ name: fieldName, alias, type }) => ({
      fieldName,
      label: alias || fieldName,
      visible: kindOf(type) !== 'id',
    })),
  })
}
