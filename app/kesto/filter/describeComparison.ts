import { dateText, nameOf } from 'corvane/layers/fieldText'
import { numberFormat } from 'toolkit/formats'
import type { FilterFieldInfo } from './FilterFields'
import type { FilterPart, FilterValue } from './FilterObject'
import { getOperandKind, type Operator } from './operators'

/** Describes a comparison in words, such as "Population is between 5 and 10". */
export default function describeComparison(
  { fieldObj, operator, valueObj }: FilterPart,
  fields: FilterFieldInfo[],
): string {
  const texts = kestoNls.filterBuilder
  if (valueObj.isValid === false) return texts.missingValue
  const { format } = numberFormat({ useGrouping: false, maximumFractionDigits: 10 })
  const labelOf = (name: unknown) => fields.find((field) => field.name === name)?.alias ?? String(name)
  const field = fields.find(({ name }) => name === fieldObj.name)
  const formatValue = (value: FilterValue['value']) => {
    const name = nameOf(value, field?.domain)
    if (fieldObj.shortType === 'date') return dateText(new Date(String(value)), 'shortDate')
    if (fieldObj.shortType === 'number' && name === undefined) return format(Number(value))
    return `'${name ?? value}'`
  }
  const describeValue = () => {
    const { type, value, value1, value2 } = valueObj
    const operandKind = getOperandKind(operator)
    if (operandKind === 'blank') return ''
    if (type === 'field') return labelOf(value)
    return operandKind === 'range'
      ? `${formatValue(value1)} ${texts.and} ${formatValue(value2)}`
      : formatValue(value)
  }
  return `${labelOf(fieldObj.name)} ${texts[operator as Operator] ?? operator} ${describeValue()}`.trim()
}
