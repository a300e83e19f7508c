import { expect, test } from 'vitest'
import { openApplication, runInPage } from './openPage'

/** Checks three dates: a day as the user enters it, the last moment of that day, and the start of the next. */
const script = `
const [{ default: fieldText }, { default: FilterUtils }, { default: FeatureLayer }, { default: Query }, { default: TimeSlider }] =
  await Promise.all([
    import('corvane/layers/fieldText'), import('kesto/filterUtils'), import('corvane/layers/FeatureLayer'),
    import('corvane/tasks/query'), import('corvane/controls/TimeSlider'),
  ])
const days = [new Date(2026, 4, 31), new Date(2026, 4, 31, 23, 59, 59), new Date(2026, 5, 1)].map(Number)
const fields = [{ name: 'ID', type: 'corvaneFieldTypeOID' }, { name: 'DAY', type: 'corvaneFieldTypeDate' }]
const layer = new FeatureLayer({
  layerDefinition: { geometryType: 'corvaneGeometryPoint', objectIdField: 'ID', fields },
  featureSet: {
    geometryType: 'corvaneGeometryPoint',
    features: days.map((DAY, ID) => ({ attributes: { ID, DAY }, geometry: { x: 0, y: 0 } })),
  },
})
await new Promise((resolve) => setTimeout(resolve, 100))
const filters = new FilterUtils()
const findDays = async (operator) => {
  const fieldObj = { name: 'DAY', shortType: 'date', type: 'corvaneFieldTypeDate' }
  const valueObj = { type: 'value', isValid: true, value: 'Sun May 31 2026' }
  const parts = [{ fieldObj, operator, valueObj, interactiveObj: '', caseSensitive: false }]
  const query = new Query()
  query.where = filters.getExprByFilterObj({ logicalOperator: 'AND', parts })
  const { features } = await layer.queryFeatures(query)
  return features.map(({ attributes }) => attributes.ID)
}
const slider = new TimeSlider()
const { default: TimeExtent } = await import('corvane/TimeExtent')
slider.createTimeStopsByTimeInterval(new TimeExtent(new Date(2026, 4, 1), new Date(2026, 6, 1)), 1, 'corvaneTimeUnitsMonths')
return {
  texts: days.map((DAY) => fieldText({ DAY }, 'DAY', { fields }, { dateFormat: 'shortDate' })),
  on: await findDays('dateOperatorIsOn'),
  after: await findDays('dateOperatorIsAfter'),
  stops: slider.timeStops.map((stop) => stop.getDate()),
}`

test.each(['Pacific/Honolulu', 'America/Chicago', 'Europe/Berlin', 'Asia/Tokyo', 'Pacific/Kiritimati'])(
  'texts, filters, and time sliders agree on what a day is: %s',
  async (timezoneId) => {
    const { page } = await openApplication('', { timezoneId })
    await page.waitForFunction('globalThis._viewerMap?.loaded')
    expect(await runInPage(page, script)).toEqual({
      texts: ['5/31/2026', '5/31/2026', '6/1/2026'],
      on: [0, 1],
      after: [2],
      stops: [1, 1, 1],
    })
  },
)
