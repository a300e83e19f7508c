import { heed } from 'corvane/deferredUtils'
import type Extent from 'corvane/geometry/Extent'
import { graphicsExtent } from 'corvane/graphicsUtils'
import type FeatureLayer from 'corvane/layers/FeatureLayer'
import type Field from 'corvane/layers/Field'
import kindOf from 'corvane/layers/fieldKinds'
import fieldText, { dateText } from 'corvane/layers/fieldText'
import textLiteral, { isHostedService } from 'corvane/layers/textLiteral'
import type CorvaneMap from 'corvane/map'
import QueryTask from 'corvane/tasks/QueryTask'
import Query from 'corvane/tasks/query'
import StatisticDefinition from 'corvane/tasks/StatisticDefinition'
import { addDay, formatDate } from 'kesto/filter/days'

/** A value as a list's entry has it, and as a person reads it. */
export type Choice = [value: string, label: string]

/** Narrows a layer down to the features that have one value in a field, beside the condition that it has already. */
export default class FieldFilter {
  /** The layer's own condition, and the one that this put in its place. */
  #own: string | null = null
  #set: string | null | undefined

  constructor(
    private layer: FeatureLayer,
    private field: Field,
  ) {}

  async readChoices(signal: AbortSignal): Promise<Choice[]> {
    const { layer, field } = this
    const { name, domain, type } = field
    if (domain?.type === 'codedValue')
      return (domain.codedValues ?? []).map(({ code, name: label }) => [String(code), label])
    const values = layer.isServed ? await this.askValues(signal) : valuesIn(layer, name)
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

  /** The empty value takes the condition away. */
  choose(value: string): void {
    const { layer } = this
    const current = layer.getDefinitionExpression()
    // Others may have given the layer another condition meanwhile.
    if (current !== this.#set) this.#own = current
    const clause = value && this.clauseOf(value)
    this.#set = clause && this.#own ? `(${this.#own}) AND (${clause})` : clause || this.#own
    layer.setDefinitionExpression(this.#set)
  }

  /** Where the features are that the layer shows now, in the map's coordinates or in the layer's own. */
  async readExtent({ spatialReference }: CorvaneMap, signal: AbortSignal): Promise<Extent | null> {
    const { layer } = this
    const { url, advancedQueryCapabilities, objectIdField } = layer
    const where = layer.getDefinitionExpression()
    const query = new Query({ where, outSpatialReference: spatialReference })
    // Features come only up to a number.
    if (url && advancedQueryCapabilities['supportsReturningQueryExtent'])
      return (await heed(new QueryTask(url).executeForExtent(query), signal)).extent
    const asked = layer.queryFeatures({ returnGeometry: true, outFields: [objectIdField] })
    return graphicsExtent((await heed(asked, signal)).features)
  }

  private async askValues(signal: AbortSignal): Promise<unknown[]> {
    const { name } = this.field
    const count = new StatisticDefinition({
      ...{ statisticType: 'count', onStatisticField: name, outStatisticFieldName: 'STAT_COUNT' },
    })
    const asked = this.layer.queryFeatures({
      ...{ where: '1=1', returnGeometry: false, outStatistics: [count] },
      ...{ orderByFields: [name], groupByFieldsForStatistics: [name] },
    })
    return (await heed(asked, signal)).features.map(({ attributes }) => attributes[name])
  }

  private clauseOf(value: string): string {
    const { name, type } = this.field
    const { url } = this.layer
    const kind = kindOf(type)
    if (kind === 'number' || type.endsWith('OID')) return `${name} = ${Number(value)}`
    if (kind !== 'date') return `${name} = ${textLiteral(value, url)}`
    const moment = (date: Date) => `${isHostedService(url ?? '') ? '' : 'timestamp '}'${formatDate(date)}'`
    const day = new Date(Number(value))
    return `${name} >= ${moment(day)} AND ${name} < ${moment(addDay(day))}`
  }
}

function valuesIn(layer: FeatureLayer, name: string): unknown[] {
  const values = new Set(layer.graphics.map(({ attributes }) => attributes[name]))
  return [...(values as Set<number>)].sort((a, b) => (a < b ? -1 : a > b ? 1 : 0))
}
