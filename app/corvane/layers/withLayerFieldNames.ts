import fieldNameMatcher from 'rules/fields/fieldNameMatcher'

/** Keys with field names, such as `fieldName`, `field1`, `valueFields`, `fieldObj`, and sometimes "expression". */
const namingKey = /(field(s|name|names|obj|\d)?|^expression)$/i
/** In any text, field names can be in braces or after "$feature". */
const textPatterns = [
  /(?<=\{)[^{}]+(?=\})/g,
  /(?<=\$feature\.)[\p{L}\p{N}_]+/gu,
  /(?<=\$feature\[["'])[^"']+/g,
]
/** Only these expressions have field names in brackets. */
const bracketKey = /^(label|rotation)Expression$/
const bracketPattern = /(?<=\[)[^[\]]+(?=\])/g
/** Properties to skip, because they come from the service itself, or are long. */
const skippedKeys = new Set(['resourceInfo', 'featureSet'])

type Rename = (name: string) => string

/**
 * Changes the field names in a web map's or widget's settings for a layer to the layer's own spelling: their case may
 * change when someone moves the layer to another database. Returns a copy if anything differs.
 */
export default function withLayerFieldNames<T>(
  settings: T,
  fields?: (string | { name: string })[] | null,
): T {
  const names = (fields ?? []).map((field) => (typeof field === 'string' ? field : field.name))
  return names.length ? (renameFields(settings, fieldNameMatcher(names)) as T) : settings
}

function renameFields(value: unknown, rename: Rename, key = '', parentKey = ''): unknown {
  if (typeof value === 'string') return renameInText(value, rename, key, parentKey)
  if (Array.isArray(value)) {
    const items = value.map((item) => renameFields(item, rename, key, parentKey))
    return items.some((item, index) => item !== value[index]) ? items : value
  }
  // Only change plain objects, not layers, symbols, and the like.
  if (!value || typeof value !== 'object' || Object.getPrototypeOf(value) !== Object.prototype) return value
  const entries = Object.entries(value)
  const renamedEntries = entries.map(([name, item]) => [
    // A template's attributes have field names as keys.
    key === 'attributes' ? rename(name) : name,
    skippedKeys.has(name) ? item : renameFields(item, rename, name, key),
  ])
  const isSame = renamedEntries.every(
    ([name, item], index) => name === entries[index]![0] && item === entries[index]![1],
  )
  return isSame ? value : Object.fromEntries(renamedEntries)
}

function renameInText(text: string, rename: Rename, key: string, parentKey: string): string {
  if (namingKey.test(key) || (key === 'name' && namingKey.test(parentKey))) {
    // Such as "NAME DESC". Elsewhere, this can be the name of a field, such as "Item Desc".
    const [, name = text, order = ''] =
      (/order|sort/i.test(key) && /^(.*?)( +(?:asc|desc))?$/i.exec(text)) || []
    if (rename(name) !== name) return rename(name) + order
  }
  if (!/[{[$]/.test(text)) return text
  const patterns = bracketKey.test(key) ? [...textPatterns, bracketPattern] : textPatterns
  return patterns.reduce((result, pattern) => result.replace(pattern, rename), text)
}
