import type { CodedDomain } from 'corvane/layers/fieldText'
import { shortTypeOf } from '../filterUtils'
import type { FieldKind, FilterField } from './FilterObject'

/** The part of a layer's description that filters need. */
export interface FilteredLayer {
  currentVersion?: number | string
  fields?: DescribedField[] | null
}

interface DescribedField {
  name: string
  type: string
  alias?: string | null
  domain?: CodedDomain | null
}

/** A field that can be compared. */
export interface FilterFieldInfo extends DescribedField {
  alias: string
  shortType: FieldKind
  /** The title and type, such as "Population (Number)". */
  displayName: string
}

/** The fields that filters support, in the layer's order. */
export function filterFieldsOf({ fields }: FilteredLayer): FilterFieldInfo[] {
  return (fields ?? []).flatMap((field) => {
    const shortType = shortTypeOf(field.type)
    return shortType ? [describe(field, shortType)] : []
  })
}

/** A field that a filter uses, although the layer no longer has it. */
export function missingField({ name, type = '', shortType }: FilterField): FilterFieldInfo {
  return { name, type, shortType, alias: name, displayName: name }
}

function describe(field: DescribedField, shortType: FieldKind): FilterFieldInfo {
  const alias = field.alias || field.name
  return { ...field, alias, shortType, displayName: `${alias} (${kestoNls.filterBuilder[shortType]})` }
}

export function isCoded({ domain }: FilterFieldInfo): boolean {
  return domain?.type === 'codedValue' && !!domain.codedValues?.length
}

/** Whether the service can list a field's distinct values. Older services and streams can't. */
export function listsValues(url: string, { currentVersion }: FilteredLayer): boolean {
  return Number(currentVersion ?? 0) >= 10.1 && !/\/StreamServer(\/|$)/i.test(url)
}
