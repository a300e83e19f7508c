/*
 * Checks renderers made from a service's classes against renderers made from features in the page.
 * Most tests run a task on a layer of counties at the injected service address, with a condition
 * that keeps Texas, and compare its classes with the features that a query returns. Others use a
 * small feature collection, a mocked query or an empty list, where the expected values are known
 * beforehand. The small helpers build definitions and parameters by assigning options to fresh
 * objects.
 */
import { afterEach, expect, inject, it, vi } from 'vitest'
import FeatureLayer from '../layers/FeatureLayer'
import type ClassBreaksRenderer from '../renderers/ClassBreaksRenderer'
import type { NormalizationType } from '../renderers/ClassBreaksRenderer'
import type UniqueValueRenderer from '../renderers/UniqueValueRenderer'
import ClassBreaksDefinition, { type ClassificationMethod } from './ClassBreaksDefinition'
import GenerateRendererParameters from './GenerateRendererParameters'
import GenerateRendererTask from './GenerateRendererTask'
import QueryTask from './QueryTask'
import Query from './query'
import UniqueValueDefinition from './UniqueValueDefinition'

const service = `${inject('services')}/server/rest/services/UnitedStates/MapServer`
const counties = `${service}/1`
const where = "STATE_NAME = 'Texas'"
// Tests spy on `fetch` and replace a method on the prototype of `QueryTask`. Without this, the
// replacement would stay in place for the tests that follow.
afterEach(() => vi.restoreAllMocks())

const createParameters = (classificationDefinition: object, options: object = {}) =>
  Object.assign(new GenerateRendererParameters(), { classificationDefinition, ...options })
const unique = (options: object) => Object.assign(new UniqueValueDefinition(), options)
const breaks = (options: object = {}) =>
  Object.assign(new ClassBreaksDefinition(), { classificationField: 'AREA_KM2', ...options })

async function queryTexas() {
  // The geometry matters for the symbols: `createSymbol` picks a fill symbol only if a feature has
  // a polygon or an extent, and otherwise falls back to a marker.
  const query = new Query({ where, outFields: ['*'], returnGeometry: true, maxAllowableOffset: 50_000 })
  return (await new QueryTask(counties).execute(query)).features
}

it('encodes a definition for services', () => {
  // Only the third field is set, so the list of fields has to skip the two empty ones. The color
  // ramp and the prefix must not reach the JSON.
  const definition = unique({ attributeField3: 'c', colorRamp: 'blues' })
  expect(definition.toJson()).toEqual({ type: 'uniqueValueDef', uniqueValueFields: ['c'] })
  const json = createParameters(definition, { where: 'a = 1', prefix: 'x' }).toJson()
  expect(json).toEqual({ where: 'a = 1', classificationDef: JSON.stringify(definition.toJson()) })
})

it('creates the same classes in the page as on the service', async () => {
  const features = await queryTexas()
  for (const classificationMethod of [
    'equal-interval',
    'quantile',
    'natural-breaks',
    'standard-deviation',
  ] as ClassificationMethod[]) {
    const definition = breaks({ classificationMethod, breakCount: 4 })
    // Runs the same definition with either a condition or a list of features, and returns the
    // upper limit of each class. Without rounding, `classMaxValue` has to equal `maxValue`.
    const getUpperLimits = async (parameters: object) => {
      const renderer = await new GenerateRendererTask(counties).execute(
        createParameters(definition, parameters),
      )
      return (renderer as ClassBreaksRenderer).infos.map(({ maxValue, classMaxValue, symbol }) => {
        expect(classMaxValue).toBe(maxValue)
        expect(symbol!.type).toBe('simplefillsymbol')
        return maxValue
      })
    }
    const [serviceLimits, pageLimits] = [await getUpperLimits({ where }), await getUpperLimits({ features })]
    expect(pageLimits.length, classificationMethod).toBe(serviceLimits.length)
    // The limits needn't be identical: one digit of precision means that their ratio must be less
    // than 0.05 away from 1.
    for (const [index, limit] of pageLimits.entries()) expect(limit / serviceLimits[index]!).toBeCloseTo(1, 1)
  }
})

it.each<[NormalizationType, string?]>([['log'], ['percent-of-total'], ['field', 'OBJECTID']])(
  'classes that are normalized by %s contain every feature',
  async (normalizationType, normalizationField) => {
    const definition = breaks({ normalizationType, normalizationField })
    const renderer = await new GenerateRendererTask(counties).execute(createParameters(definition, { where }))
    // The renderer itself looks up the class of each feature, so its normalization has to agree
    // with the one its limits were made with. A feature outside all classes would show up as
    // undefined.
    const classes = (await queryTexas()).map((feature) =>
      (renderer as ClassBreaksRenderer).getBreakInfo(feature),
    )
    // An empty list would pass the next check without testing anything.
    expect(classes.length).toBeGreaterThan(200)
    expect(classes).not.toContain(undefined)
  },
)

it('finds the unique values of a collection without a request, and those of a service and its dynamic layers', async () => {
  const field = { name: 'KIND', type: 'corvaneFieldTypeString' }
  // The duplicate "b" must give one class and the null none, in sorted order.
  const kinds = ['b', 'a', null, 'c', 'b']
  const features = kinds.map((KIND) => ({ attributes: { KIND }, geometry: { x: 1, y: 2 } }))
  const layer = new FeatureLayer({
    layerDefinition: { name: 'x', geometryType: 'corvaneGeometryPoint', fields: [field] },
    featureSet: { features },
  })
  // The spy only records calls. They still reach the service, which the later part of this test
  // needs.
  const fetchSpy = vi.spyOn(globalThis, 'fetch')
  const valuesOf = async (task: GenerateRendererTask, attributeField: string, options = {}) => {
    const renderer = await task.execute(createParameters(unique({ attributeField }), options))
    return (renderer as UniqueValueRenderer).infos.map(({ value }) => value)
  }
  const task = new GenerateRendererTask(layer)
  expect(await valuesOf(task, 'KIND')).toEqual(['a', 'b', 'c'])
  expect(await valuesOf(task, 'KIND', { where: "KIND <> 'b'" })).toEqual(['a', 'c'])
  expect(fetchSpy).not.toHaveBeenCalled()

  const states = await valuesOf(new GenerateRendererTask(`${counties}?secret=1`), 'STATE_NAME')
  expect(states).toContain('Texas')
  // No request was made before this task ran, so the first recorded call is its own. The query of
  // the task's URL must not appear in that address.
  expect(String(fetchSpy.mock.calls[0]![0])).not.toContain('secret')
  // The source names map layer 1, the same layer that `counties` points to, so both tasks must
  // find the same values.
  const source = { toJson: () => ({ type: 'mapLayer', mapLayerId: 1 }) }
  const dynamic = new GenerateRendererTask(`${service}/dynamicLayer`, { source })
  expect(await valuesOf(dynamic, 'STATE_NAME')).toEqual(states)
})

it('rounds and labels classes, and extends them to the range of the whole field', async () => {
  const task = new GenerateRendererTask(counties, { checkValueRange: true })
  const areas = (await queryTexas()).map(({ attributes }) => Number(attributes['AREA_KM2']))
  const { infos } = (await task.execute(createParameters(breaks(), { where }))) as ClassBreaksRenderer
  const maxValue = infos.at(-1)!.maxValue
  // The condition still limits the features to Texas. The classes can only reach below its
  // smallest county and beyond ten times its largest if the range comes from the whole field.
  expect(infos[0]!.minValue).toBeLessThan(Math.min(...areas))
  expect(maxValue).toBeGreaterThan(10 * Math.max(...areas))

  const labelOptions = { precision: 1000, prefix: 'from', unitLabel: 'km²', formatLabel: true }
  const rounded = (await task.execute(
    createParameters(breaks(), { where, ...labelOptions }),
  )) as ClassBreaksRenderer
  const last = rounded.infos.at(-1)!
  // The limit from the first run is rounded to the nearest multiple of 1000, so 12,345 would
  // become 12,000. Both `maxValue` and `classMaxValue` must have the rounded number.
  const roundedMax = Math.round(maxValue / 1000) * 1000
  expect(last).toMatchObject({ maxValue: roundedMax, classMaxValue: roundedMax })
  // The expected label groups thousands in the English way, as in "from 1,000 - 2,000 km²".
  const format = (value: number) => value.toLocaleString('en')
  expect(last.label).toBe(`from ${format(last.minValue)} - ${format(last.maxValue)} km²`)

  const states = createParameters(unique({ attributeField: 'STATE_NAME' }))
  // The made-up names can only come from the mocked query, which proves that its minimum and
  // maximum end up as the first and last value.
  const range = { features: [{ attributes: { MIN_NAME: 'Aland', MAX_NAME: 'Zealand' } }] }
  vi.spyOn(QueryTask.prototype, 'execute').mockResolvedValue(range as never)
  const { infos: values } = (await task.execute(states)) as UniqueValueRenderer
  expect([values[0]!.value, values.at(-1)!.value]).toEqual(['Aland', 'Zealand'])
})

it('reports an error if there is nothing to classify', async () => {
  const onError = vi.fn()
  // The features are given, so the empty URL doesn't matter. The failure has to reach both the
  // errback, exactly once, and the promise.
  const request = new GenerateRendererTask('').execute(
    createParameters(breaks(), { features: [] }),
    null,
    onError,
  )
  await expect(request).rejects.toThrow('no values')
  expect(onError).toHaveBeenCalledOnce()
  await expect(
    new GenerateRendererTask(counties).execute(createParameters(breaks({ classificationField: 'x' }))),
  ).rejects.toThrow()
})
