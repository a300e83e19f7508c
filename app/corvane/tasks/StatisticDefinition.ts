export type StatisticType = 'count' | 'sum' | 'min' | 'max' | 'avg' | 'stddev' | 'var'

/** One statistic of a query. Without a name, the service makes one up for its column. */
export default class StatisticDefinition {
  readonly declaredClass = 'corvane.tasks.StatisticDefinition'
  statisticType: StatisticType = 'count'
  onStatisticField = ''
  outStatisticFieldName: string | null = null

  constructor(values: Partial<Omit<StatisticDefinition, 'declaredClass' | 'toJson'>> = {}) {
    Object.assign(this, values)
  }

  toJson(): Record<string, string> {
    const { statisticType, onStatisticField, outStatisticFieldName } = this
    return { statisticType, onStatisticField, ...(outStatisticFieldName && { outStatisticFieldName }) }
  }
}
