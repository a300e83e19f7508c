import { inject } from 'vitest'
import application from '../../configs/districts.json'
import type { ChartEntry } from './RelatedTableChartsConfig'

/** The widget's settings in the example application, with the URLs of the test's services. */
const example = application.widgetPool.widgets[0]!.config!
const text = JSON.stringify(example).replaceAll('"/server/', `"${inject('services')}/server/`)
export default JSON.parse(text) as { charts: ChartEntry[] }
