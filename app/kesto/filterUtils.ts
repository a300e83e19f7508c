import kindOf, { typesOf } from 'corvane/layers/fieldKinds'
import { buildClause } from './filter/buildClause'
import { addDay, formatDate, isDateString, isDay, parseDate, subtractDay } from './filter/days'
import {
  comparisonsOf,
  type FieldKind,
  type FilterObject,
  type FilterPart,
  type FilterSet,
  isFilterSet,
} from './filter/FilterObject'
import { getOperandKind, operators, operatorsByKind } from './filter/operators'
import { parseClause } from './filter/parseClause'
import { containsNonLatinCharacter, isNotEmptyString, isValidNumber } from './utils/texts'

export interface FieldDescription {
  name: string
  type: string
  alias?: string
  editable?: boolean
  nullable?: boolean
}

/** A field that can be filtered by. */
export interface FieldItem extends FieldDescription {
  id: number
  label: string
  shortType: FieldKind
}

// biome-ignore lint/suspicious/noExplicitAny: a mixin's constructor accepts whatever its base accepts
type AnyClass = new (...args: any[]) => object

/**
 * Adds functions to a class that convert a layer's filters to where clauses and back, as the layer's service requires.
 */
export function FilterUtilsMixin<Base extends AnyClass>(base: Base) {
  class Utils extends base {
    OPERATORS = { ...operators }
    _stringFieldType = typesOf('string')[0]!
    _dateFieldType = typesOf('date')[0]!
    _numberFieldTypes = typesOf('number')
    _supportFieldTypes = [this._stringFieldType, this._dateFieldType, ...this._numberFieldTypes]
    /** Hosted services have no timestamp keyword, ignore letter case, and need a prefix for non-Latin text. */
    isHosted = false
    fieldsStore: FieldItem[] | null = null

    setFieldsStoreByFieldInfos(fields: FieldDescription[]): number {
      const supported = fields.filter(({ type }) => this._supportFieldTypes.includes(type))
      this.fieldsStore = supported.map(({ name, type, alias, editable, nullable }, id) => ({
        id,
        label: name,
        shortType: shortTypeOf(type)!,
        alias,
        editable,
        name,
        nullable,
        type,
      }))
      return this.fieldsStore.length
    }

    getFieldItemByName(name: string): FieldItem | undefined {
      const fields = this.fieldsStore ?? []
      return (
        fields.find((field) => field.name === name) ??
        fields.find((field) => field.name.toLowerCase() === name.toLowerCase())
      )
    }

    /** Returns null for an invalid filter, and an empty string for an incomplete one. */
    getExprByFilterObj(filter: FilterObject): string | null {
      if (filter.parts.some((part) => !part) || comparisonsOf(filter).some((part) => !part)) return null
      if (!this.isPartsObjReadyToBuild(filter)) {
        filter.expr = ''
        return ''
      }
      const clauses = filter.parts.map((part) => this.builtFilterString(part))
      if (clauses.some((clause) => clause === null)) return null
      filter.expr =
        clauses.length > 1
          ? clauses.map((clause) => `(${clause})`).join(` ${filter.logicalOperator} `)
          : (clauses[0] ?? '1=1')
      return filter.expr
    }

    isPartsObjReadyToBuild(filter: FilterObject): boolean {
      return comparisonsOf(filter).every((part) => this._isPartReadyToBuild(part))
    }

    _isPartReadyToBuild({ fieldObj, operator, valueObj }: FilterPart): boolean {
      const { type = 'value', value, value1, value2 } = valueObj
      const { shortType } = fieldObj
      const isValidValue = { string: isNotEmptyString, number: isValidNumber, date: isDay }[shortType]
      if (type === 'field') return isNotEmptyString(value)
      if (type === 'unique') return shortType !== 'date' && isValidValue(value)
      const operandKind = getOperandKind(operator)
      if (operandKind === 'blank') return true
      return operandKind === 'range' ? isValidValue(value1) && isValidValue(value2) : isValidValue(value)
    }

    builtFilterString(part: FilterPart | FilterSet, placeholder?: number): string | null {
      if (!isFilterSet(part)) return this.builtSingleFilterString(part, placeholder).whereClause
      const clauses = part.parts.map((member) => this.builtFilterString(member, placeholder))
      if (clauses.some((clause) => clause === null)) return null
      part.expr =
        clauses.length > 1
          ? clauses.map((clause) => `(${clause})`).join(` ${part.logicalOperator} `)
          : clauses[0]!
      return part.expr
    }

    builtSingleFilterString(part: FilterPart, placeholder?: number): { whereClause: string | null } {
      if (this.isHosted) part.caseSensitive = false
      if (part.valueObj.isValid === false) return { whereClause: null }
      return { whereClause: buildClause(part, this.isHosted, placeholder) }
    }

    /** Whether the user has to be asked before the filter can be used. */
    isAskForValues(filter: FilterObject): boolean {
      return comparisonsOf(filter).some((part) => !!part.interactiveObj)
    }

    /** Returns null for a clause that can't be shown as comparisons. */
    getFilterObjByExpr(clause?: string): FilterObject | null | undefined {
      if (!clause || !this.fieldsStore) return undefined
      const { parts, logicalOperator } = parseClause(clause, {
        isHosted: this.isHosted,
        findField: (name) => this.getFieldItemByName(name.replace(/""?/g, (marks) => marks.slice(1))),
      })
      const filter: FilterObject = { expr: clause, parts, logicalOperator }
      return this.isPartsObjHasError(filter) ? null : filter
    }

    isPartsObjHasError(filter: FilterObject): boolean {
      return comparisonsOf(filter).some((part) => !!part.error)
    }

    /** Whether the filter builder can show it. */
    _validatePartsObj(value: unknown): value is FilterObject {
      return this._isObject(value) && 'parts' in value && Array.isArray(value.parts)
    }

    _isString(value: unknown): value is string {
      return typeof value === 'string'
    }

    _isObject(value: unknown): value is object {
      return typeof value === 'object' && value !== null
    }

    formatDate = formatDate
    parseDate = parseDate
    isDateString = isDateString
    addDay = (date: Date) => addDay(date)
    subtractDay = subtractDay
    containsNonLatinCharacter = containsNonLatinCharacter
  }
  return Utils
}

export default class FilterUtils extends FilterUtilsMixin(Object) {}

/** What filters call a field's type. Undefined if they can't compare it. */
export function shortTypeOf(type = ''): FieldKind | undefined {
  const kind = kindOf(type)
  return typesOf(kind).includes(type) && kind in operatorsByKind ? (kind as FieldKind) : undefined
}
