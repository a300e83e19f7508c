import { abortable } from 'corvane/deferredUtils'
import type FeatureLayer from 'corvane/layers/FeatureLayer'
import type Field from 'corvane/layers/Field'
import kindOf from 'corvane/layers/fieldKinds'
import fieldText, { dateText } from 'corvane/layers/fieldText'
import nameInClause from 'corvane/layers/nameInClause'
import textLiteral, { isHostedService } from 'corvane/layers/textLiteral'
import StatisticDefinition from 'corvane/tasks/StatisticDefinition'
import { addDay, formatDate } from 'kesto/filter/days'
import type Handle from 'toolkit/Handle'

/** The value of a list's option, and the text that users see. */
export type Choice = [value: string, label: string]

/** Limits a layer to the features that have one value in a field. */
export default class FieldFilter {
  #filter: Handle | null = null

  constructor(
    private layer: FeatureLayer,
    private field: Field,
  ) {}

  async readChoices(signal: AbortSignal): Promise<Choice[]> {
    const { layer, field } = this
    const { name, domain, type } = field
    if (domain?.type === 'codedValue')
      return (domain.codedValues ?? []).map(({ code, name: label }) => [String(code), label])
    const values = layer.hasService ? await this.queryValues(signal) : getValues(layer, name)
    const isDate = kindOf(type) === 'date'
    const choices = values
      .filter((value) => value != null && value !== '')
      .map((value): Choice => {
        if (!isDate) return [String(value), fieldText({ [name]: value }, name, layer)]
        const day = new Date(value as number).setHours(0, 0, 0, 0)
        return [String(day), dateText(day, 'shortDate')]
      })
    return [...new Map(choices)]
  }

  /** An empty value removes the filter. */
  select(value: string): void {
    this.#filter?.remove()
    this.#filter = value ? this.layer.addFilter(this.createClause(value)) : null
  }

  private async queryValues(signal: AbortSignal): Promise<unknown[]> {
    const { name } = this.field
    const count = new StatisticDefinition({
      statisticType: 'count',
      onStatisticField: name,
      outStatisticFieldName: 'STAT_COUNT',
    })
    const request = this.layer.queryFeatures({
      where: '1=1',
      returnGeometry: false,
      outStatistics: [count],
      orderByFields: [name],
      groupByFieldsForStatistics: [name],
    })
    return (await abortable(request, signal)).features.map(({ attributes }) => attributes[name])
  }

  private createClause(value: string): string {
    const { type } = this.field
    const name = nameInClause(this.field.name)
    const { url } = this.layer
    const kind = kindOf(type)
    if (kind === 'number' || type.endsWith('OID')) return `${name} = ${Number(value)}`
    if (kind !== 'date') return `${name} = ${textLiteral(value, url)}`
    const formatTimestamp = (date: Date) =>
      `${isHostedService(url ?? '') ? '' : 'timestamp '}'${formatDate(date)}'`
    const day = new Date(Number(value))
    return `${name} >= ${formatTimestamp(day)} AND ${name} < ${formatTimestamp(addDay(day))}`
  }
}

function getValues(layer: FeatureLayer, name: string): unknown[] {
  const values = new Set(layer.graphics.map(({ attributes }) => attributes[name]))
  return [...(values as Set<number>)].sort((a, b) => (a < b ? -1 : a > b ? 1 : 0))
}
