import fieldNameMatcher from 'rules/fields/fieldNameMatcher'

/** What holds names of fields, as `fieldName`, `field1`, `valueFields` and `fieldObj` do; an "expression" may be one. */
const namingKey = /(field(s|name|names|obj|\d)?|^expression)$/i
/** In any text, names stand in braces and after "$feature". */
const inTexts = [/(?<=\{)[^{}]+(?=\})/g, /(?<=\$feature\.)[\p{L}\p{N}_]+/gu, /(?<=\$feature\[["'])[^"']+/g]
/** In brackets they stand only where these are the whole language. */
const bracketKey = /^(label|rotation)Expression$/
const inBrackets = /(?<=\[)[^[\]]+(?=\])/g
/** What comes from the service itself, or is long. */
const passedOver = new Set(['resourceInfo', 'featureSet'])

type Rename = (name: string) => string

/**
 * What a web map or a widget's configuration says of a layer, with the names of fields as the layer writes them:
 * whoever moves a layer to another database may change the case of their letters. A copy, where anything differs.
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
  // Layers, symbols and the like are nobody's words.
  if (!value || typeof value !== 'object' || Object.getPrototypeOf(value) !== Object.prototype) return value
  const entries = Object.entries(value)
  const own = entries.map(([name, item]) => [
    // A template's values stand under the names of their fields.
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
    // As in "NAME DESC".
    const [, name = text, order = ''] = /^(.*?)( +(?:asc|desc))?$/i.exec(text) ?? []
    if (rename(name) !== name) return rename(name) + order
  }
  if (!/[{[$]/.test(text)) return text
  const patterns = bracketKey.test(key) ? [...inTexts, inBrackets] : inTexts
  return patterns.reduce((filled, pattern) => filled.replace(pattern, rename), text)
}
