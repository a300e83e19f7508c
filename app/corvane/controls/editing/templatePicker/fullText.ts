import type TemplateItem from './TemplateItem'

/** The name and description of an item. */
export default function fullText(offered: TemplateItem): string {
  const { label, item, template, type, symbolInfo, layer, loadingCell } = offered
  if (loadingCell) return label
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
