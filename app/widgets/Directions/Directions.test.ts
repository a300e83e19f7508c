import config from 'corvane/config'
import openWebMap from 'kesto/openWebMap.fixture'
import { expect, inject, test } from 'vitest'
import openWidget from '../openWidget.fixture'
import type Widget from './Widget'

const services = inject('services')
config.defaults.geocodeService = `${services}/server/rest/services/World/GeocodeServer`

test.each([
  ['from the portal', {}, 'corvaneKilometers'],
  ['from the configuration', { routeOptions: { directionsLengthUnits: 'corvaneMiles' } }, 'corvaneMiles'],
])('lengths use the unit %s, and a town is added as a stop with its full name', async (_, options, unit) => {
  const map = await openWebMap('monuments')
  const appConfig = { portalUrl: `${services}/portal` }
  const widget = await openWidget<Widget>('Directions', { map, appConfig, config: options })
  Object.assign(widget, { widgetManager: { activateWidget: () => undefined } })
  const control = await widget.getDirectionsControl()
  expect(control.directionsLengthUnits).toBe(unit)
  const { name } = await control.addStop([13.41, 52.52])
  expect(name).toMatch(/^Berlin, /)
})
