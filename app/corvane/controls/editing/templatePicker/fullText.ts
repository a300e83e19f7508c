import jsapi from '../../../nls/jsapi'
import type TemplateItem from './TemplateItem'

/** What an item is called, with its description. */
export default function fullText(offered: TemplateItem): string {
  const { item, template, type, symbolInfo, layer, loadingCell } = offered
  if (loadingCell) return jsapi.widgets.templatePicker.loading
  return (
    described(item?.label, item?.description) ||
    described(template?.name, template?.description) ||
    type?.name ||
    described(symbolInfo?.label, symbolInfo?.description) ||
    (layer ? `${layer.name}: Default` : 'Default')
  )
}

function described(name?: string, description?: string): string | undefined {
  return name && description ? `${name}: ${description}` : name
}
