import fieldNameMatcher from 'rules/fields/fieldNameMatcher'

/** Keys with field names, such as `fieldName`, `field1`, `valueFields`, `fieldObj`, and sometimes "expression". */
const namingKey = /(field(s|name|names|obj|\d)?|^expression)$/i
/** In any text, field names can be in braces or after "$feature". */
const inTexts = [/(?<=\{)[^{}]+(?=\})/g, /(?<=\$feature\.)[\p{L}\p{N}_]+/gu, /(?<=\$feature\[["'])[^"']+/g]
/** Only these expressions have field names in brackets. */
const bracketKey = /^(label|rotation)Expression$/
const inBrackets = /(?<=\[)[^[\]]+(?=\])/g
/** Properties to skip, because they come from the service itself, or are long. */
const passedOver = new Set(['resourceInfo', 'featureSet'])

type Rename = (name: string) => string

/**
 * Changes the field names in a web map's or widget's settings for a layer to the layer's own spelling: their case may
 * change when someone moves the layer to another database. Returns a copy if anything differs.
 */
export default function withLayerFieldNames<T>(said: T, fields?: (string | { name: string })[] | null): T {
  const names = (fields ?? []).map((field) => (typeof field === 'string' ? field : field.name))
  return names.length ? (renamed(said, fieldNameMatcher(names)) as T) : said
}

function renamed(value: unknown, rename: Rename, key = '', above = ''): unknown {
  if (typeof value === 'string') return renamedText(value, rename, key, above)
  if (Array.isArray(value)) {
    const items = value.map((item) => renamed(item, rename, key, above))
    return items.some((item, index) => item !== value[index]) ? items : value
  }
  // Only change plain objects, not layers, symbols, and the like.
  if (!value || typeof value !== 'object' || Object.getPrototypeOf(value) !== Object.prototype) return value
  const entries = Object.entries(value)
  const own = entries.map(([name, item]) => [
    // A template's attributes have field names as keys.
    key === 'attributes' ? rename(name) : name,
    passedOver.has(name) ? item : renamed(item, rename, name, key),
  ])
  const isSame = own.every(
    ([name, item], index) => name === entries[index]![0] && item === entries[index]![1],
  )
  return isSame ? value : Object.fromEntries(own)
}

function renamedText(text: string, rename: Rename, key: string, above: string): string {
  if (namingKey.test(key) || (key === 'name' && namingKey.test(above))) {
    // Such as "NAME DESC".
    const [, name = text, order = ''] = /^(.*?)( +(?:asc|desc))?$/i.exec(text) ?? []
    if (rename(name) !== name) return rename(name) + order
  }
  if (!/[{[$]/.test(text)) return text
  const patterns = bracketKey.test(key) ? [...inTexts, inBrackets] : inTexts
  return patterns.reduce((filled, pattern) => filled.replace(pattern, rename), text)
}
