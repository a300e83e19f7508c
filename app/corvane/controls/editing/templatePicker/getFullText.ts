import type TemplateItem from './TemplateItem'

/** The name and description of an item. */
export default function getFullText(templateItem: TemplateItem): string {
  const { label, item, template, type, symbolInfo, layer, loadingCell } = templateItem
  if (loadingCell) return label
  return (
    withDescription(item?.label, item?.description) ||
    withDescription(template?.name, template?.description) ||
    type?.name ||
    withDescription(symbolInfo?.label, symbolInfo?.description) ||
    (layer ? `${layer.name}: Default` : 'Default')
  )
}

function withDescription(name?: string, description?: string): string | undefined {
  return name && description ? `${name}: ${description}` : name
}
