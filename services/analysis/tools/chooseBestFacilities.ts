import { quote } from '../../database/columns'
import { decimal, integer, text } from '../../database/fields'
import ServiceFault from '../../ServiceFault'
import { columnsIn, dataFields, numberField } from '../fields'
import { renamed } from '../readLayer'
import { network } from '../rights'
import tool, { layer } from '../tool'
import { costIn, costUnits, readTravel, routerFor, rowsFrom, type Stop, stopsIn, travelMode } from '../travel'

const mostFacilities = 200
const mostPlaces = 20_000

export default tool({
  label: 'Choose Best Facilities',
  description:
    'Finds the facility locations that best serve the demand along the streets of the sample town, and shows which facility serves whom.',
  privileges: [network],
  inputs: {
    goal: {
      label: 'Goal',
      dataType: 'GPString',
      description:
        'Assign the demand to existing facilities, add the facilities with the shortest trips, or add those that reach the most demand.',
      value: 'MinimizeImpedance',
      choices: ['Allocate', 'MinimizeImpedance', 'MaximizeCoverage'],
    },
    demandLocationLayer: layer('Demand locations'),
    demandField: { label: 'Field with the demand', dataType: 'GPString', optional: true },
    requiredFacilitiesLayer: { ...layer('Existing facilities'), optional: true },
    candidateFacilitiesLayer: { ...layer('Possible new facilities'), optional: true },
    candidateCount: { label: 'Number of facilities to add', dataType: 'GPLong', value: 1 },
    maxTravelRange: { label: 'Maximum distance or time', dataType: 'GPDouble', optional: true },
    maxTravelRangeUnits: costUnits,
    travelMode,
  },
  outputs: {
    assignedFacilitiesLayer: 'Facilities',
    allocatedDemandLocationsLayer: 'Demand locations with their facility',
    allocationLinesLayer: 'Lines from facilities to demand locations',
  },
  async run(values, work) {
    const input = await work.read(values.demandLocationLayer, 'demandLocationLayer')
    const places = await stopsIn(work, input, mostPlaces)
    const demand = values.demandField ? await demandOf(values.demandField) : places.map(() => 1)
    const wantsMore = values.goal !== 'Allocate'
    const [required, candidates] = [
      await read(values.requiredFacilitiesLayer, 'requiredFacilitiesLayer'),
      wantsMore ? await read(values.candidateFacilitiesLayer, 'candidateFacilitiesLayer') : [],
    ]
    const facilities = [...required, ...candidates]
    if (!(wantsMore ? candidates : required).length)
      throw new ServiceFault(
        400,
        wantsMore ? 'There are no possible new facilities to select from.' : 'There are no facilities.',
      )
    if (wantsMore && values.candidateCount < 1) throw new ServiceFault(400, 'Add at least one facility.')
    const travelOptions = readTravel(work, values.travelMode)
    const most =
      (values.maxTravelRange ?? Number.POSITIVE_INFINITY) * costIn(values.maxTravelRangeUnits, travelOptions)
    if (values.goal === 'MaximizeCoverage' && !Number.isFinite(most))
      throw new ServiceFault(400, 'Enter a maximum distance or time.')
    const measured = await routerFor(work).measureWays({
      travelOptions,
      from: facilities.map(({ at }) => at),
      to: places.map(({ at }) => at),
    })
    const costs = measured.map((row) => row.map((cost) => (cost <= most ? cost : Number.POSITIVE_INFINITY)))
    const farthest = costs.reduce(
      (far, row) => row.reduce((far, cost) => (cost < Infinity ? Math.max(far, cost) : far), far),
      0,
    )
    const chosen = await routerFor(work).chooseFacilities({
      costs,
      demand,
      required: required.length,
      onlyCovers: values.goal === 'MaximizeCoverage',
      count: wantsMore ? values.candidateCount : 0,
      penalty: 10 * farthest + 1,
    })
    const unit = costIn(values.maxTravelRangeUnits, travelOptions)
    const served = places.flatMap(({ id, at }, place) => {
      const best = chosen.reduce(
        (best, one) => (costs[one][place] < costs[best][place] ? one : best),
        chosen[0],
      )
      const cost = costs[best][place]
      if (cost === Number.POSITIVE_INFINITY) return []
      const line = { type: 'LineString', coordinates: [facilities[best].at, at] }
      return [{ id, best, demand: demand[place], cost: cost / unit, line }]
    })
    if (served.length < places.length)
      work.run.warn(
        `Locations not served by any facility: ${places.length - served.length} of ${places.length}.`,
      )
    const rows = chosen.map((one) => {
      const own = served.filter(({ best }) => best === one)
      const sum = own.reduce((sum, { demand }) => sum + demand, 0)
      return [
        facilities[one].at,
        facilities[one].name,
        one < required.length ? 'Required' : 'Chosen',
        own.length,
        sum,
      ]
    })
    const links = served.map(({ id, best, demand, cost, line }) => [
      line,
      facilities[best].name,
      cost,
      demand,
      id,
    ])
    const copied = dataFields(input)
    const cost = decimal('TRAVEL_COST', `Travel (${values.maxTravelRangeUnits.toLowerCase()})`)
    const facility = text('FACILITY', 'Facility', 250)
    return {
      assignedFacilitiesLayer: await work.make({
        name: `Facilities for ${input.name}`,
        geometryType: 'corvaneGeometryPoint',
        fields: [
          facility,
          text('KIND', 'Type', 20),
          integer('PLACES', 'Locations served'),
          decimal('DEMAND', 'Demand served'),
        ],
        select: (
          values,
        ) => `SELECT ST_SetSRID(ST_MakePoint((one->0->>0)::float8, (one->0->>1)::float8), 3857), one->>1, one->>2, (one->>3)::int, (one->>4)::float8
          FROM ${rowsFrom(values.add(JSON.stringify(rows), 'text'))} ORDER BY place`,
      }),
      allocatedDemandLocationsLayer: await work.make({
        name: `${input.name} with their facilities`,
        geometryType: input.geometryType,
        fields: renamed([...copied, facility, cost]),
        select: (values) => `SELECT input.shape${columnsIn('input', copied)}, one->>1, (one->>2)::float8
          FROM ${rowsFrom(values.add(JSON.stringify(links), 'text'))} JOIN ${input.table} AS input ON input."OBJECTID" = (one->>4)::int ORDER BY place`,
      }),
      allocationLinesLayer: await work.make({
        name: `Lines to ${input.name}`,
        geometryType: 'corvaneGeometryPolyline',
        fields: [facility, cost, decimal('DEMAND', 'Demand')],
        select: (
          values,
        ) => `SELECT ST_SetSRID(ST_GeomFromGeoJSON(one->0), 3857), one->>1, (one->>2)::float8, (one->>3)::float8
          FROM ${rowsFrom(values.add(JSON.stringify(links), 'text'))} ORDER BY place`,
      }),
    }

    async function read(text: string | undefined, parameter: string): Promise<Stop[]> {
      return text ? stopsIn(work, await work.read(text, parameter), mostFacilities) : []
    }

    async function demandOf(name: string): Promise<number[]> {
      const field = quote(numberField(input, name, 'demandField').name)
      const rows = await work.select<{ value: number }>(
        input,
        `SELECT greatest(0, coalesce(${field}, 0))::float8 AS value FROM part WHERE shape IS NOT NULL ORDER BY "OBJECTID"`,
      )
      return rows.map(({ value }) => value)
    }
  },
})
