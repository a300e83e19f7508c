import { inject } from 'vitest'
import application from '../../configs/districts.json'
import type DistrictLookupConfig from './DistrictLookupConfig'

/** The widget's settings in the example application, on the services of the test. */
const { config } = application.widgetPool.widgets.find(({ id }) => id === 'districtLookup')!
const text = JSON.stringify(config).replaceAll('"/server/', `"${inject('services')}/server/`)
export default JSON.parse(text) as DistrictLookupConfig
