import PopupTemplate from 'corvane/controls/PopupTemplate'
import kindOf from 'corvane/layers/fieldKinds'

export interface DescribedLayer {
  name?: string
  displayField?: string | null
  fields?: { name: string; alias?: string; type?: string }[]
}

/** A pop-up with all that can be read, for layers that the web map describes none for. */
export function popupTemplateOf(
  { name = '', displayField, fields = [] }: DescribedLayer,
  title = name,
): PopupTemplate {
  const shown = fields.filter(({ type }) => kindOf(type) !== 'data')
  return new PopupTemplate({
    title: displayField ? `${title}: {${displayField}}` : title,
    fieldInfos: shown.map(({ name: fieldName, alias, type }) => ({
      fieldName,
      label: alias || fieldName,
      visible: kindOf(type) !== 'id',
    })),
  })
}
