import type { RecordJson } from './keys'

interface Response {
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
export default function renameFields<T extends Response>(response: T, rename: (name: string) => string): T {
  const { fields, features, fieldAliases } = response
  const names = new Set((fields ?? []).map(({ name }) => name))
  for (const name of Object.keys(features?.[0]?.attributes ?? {})) names.add(name)
  const newNames = new Map<string, string>()
  for (const name of [...names]) {
    const newName = rename(name)
    if (!names.has(newName)) newNames.set(name, newName)
    names.add(newName)
  }
  if (!newNames.size) return response
  const newNameOf = <Name extends string | undefined>(name: Name) => newNames.get(name as string) ?? name
  const renameKeys = <Values extends object | null | undefined>(values: Values) =>
    values && Object.fromEntries(Object.entries(values).map(([name, value]) => [newNameOf(name), value]))
  return {
    ...response,
    objectIdFieldName: newNameOf(response.objectIdFieldName),
    globalIdFieldName: newNameOf(response.globalIdFieldName),
    displayFieldName: newNameOf(response.displayFieldName),
    fieldAliases: renameKeys(fieldAliases),
    fields: fields?.map((field) => ({ ...field, name: newNameOf(field.name) })),
    features: features?.map((feature) => ({ ...feature, attributes: renameKeys(feature.attributes) })),
  }
}
