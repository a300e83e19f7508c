import type { RecordJson } from './keys'

interface Answer {
  objectIdFieldName?: string
  globalIdFieldName?: string
  displayFieldName?: string
  fieldAliases?: Record<string, string>
  fields?: { name: string; type: string }[] | null
  features?: RecordJson[] | null
}

/**
 * Renames the fields in a response, unless another field has the new name. Without changes, it returns the same object.
 */
export default function renamed<T extends Answer>(answer: T, rename: (name: string) => string): T {
  const { fields, features, fieldAliases } = answer
  const names = new Set((fields ?? []).map(({ name }) => name))
  for (const name of Object.keys(features?.[0]?.attributes ?? {})) names.add(name)
  const others = new Map<string, string>()
  for (const name of [...names]) {
    const own = rename(name)
    if (!names.has(own)) others.set(name, own)
    names.add(own)
  }
  if (!others.size) return answer
  const own = <Name extends string | undefined>(name: Name) => others.get(name as string) ?? name
  const inOwn = <Values extends object | null | undefined>(values: Values) =>
    values && Object.fromEntries(Object.entries(values).map(([name, value]) => [own(name), value]))
  return {
    ...answer,
    objectIdFieldName: own(answer.objectIdFieldName),
    globalIdFieldName: own(answer.globalIdFieldName),
    displayFieldName: own(answer.displayFieldName),
    fieldAliases: inOwn(fieldAliases),
    fields: fields?.map((field) => ({ ...field, name: own(field.name) })),
    features: features?.map((feature) => ({ ...feature, attributes: inOwn(feature.attributes) })),
  }
}
