import { quote } from '../../database/columns'
import { decimal, integer, text } from '../../database/fields'
import ServiceFault from '../../ServiceFault'
import { columnsIn, dataFields, findNumericField } from '../fields'
import { networkPrivilege } from '../privileges'
import { withColumnNames } from '../readLayer'
import tool, { layer } from '../tool'
import {
  costPerUnit,
  costUnits,
  getTravelOptions,
  routerFor,
  rowsFrom,
  type Stop,
  stopsIn,
  travelMode,
} from '../travel'

const maxFacilities = 200
const maxLocations = 20_000

export default tool({
  label: 'Choose Best Facilities',
  description:
    'Finds the facility locations that best serve the demand along the streets of the sample town, and shows which facility serves whom.',
  privileges: [networkPrivilege],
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
  async run(values, workspace) {
    const input = await workspace.read(values.demandLocationLayer, 'demandLocationLayer')
    const demandStops = await stopsIn(workspace, input, maxLocations)
    const demand = values.demandField ? await demandOf(values.demandField) : demandStops.map(() => 1)
    const addsFacilities = values.goal !== 'Allocate'
    const [required, candidates] = [
      await read(values.requiredFacilitiesLayer, 'requiredFacilitiesLayer'),
      addsFacilities ? await read(values.candidateFacilitiesLayer, 'candidateFacilitiesLayer') : [],
    ]
    const facilities = [...required, ...candidates]
    if (!(addsFacilities ? candidates : required).length)
      throw new ServiceFault(
        400,
        addsFacilities ? 'There are no possible new facilities to select from.' : 'There are no facilities.',
      )
    if (addsFacilities && values.candidateCount < 1) throw new ServiceFault(400, 'Add at least one facility.')
    const travelOptions = getTravelOptions(workspace, values.travelMode)
    const maxCost =
      (values.maxTravelRange ?? Number.POSITIVE_INFINITY) *
      costPerUnit(values.maxTravelRangeUnits, travelOptions)
    if (values.goal === 'MaximizeCoverage' && !Number.isFinite(maxCost))
      throw new ServiceFault(400, 'Enter a maximum distance or time.')
    const measured = await routerFor(workspace).measureCosts({
      travelOptions,
      from: facilities.map(({ at }) => at),
      to: demandStops.map(({ at }) => at),
    })
    const costs = measured.map((row) =>
      row.map((cost) => (cost <= maxCost ? cost : Number.POSITIVE_INFINITY)),
    )
    const highestCost = costs.reduce(
      (highest, row) =>
        row.reduce((highest, cost) => (cost < Infinity ? Math.max(highest, cost) : highest), highest),
      0,
    )
    const selected = await routerFor(workspace).selectFacilities({
      costs,
      demand,
      requiredCount: required.length,
      onlyCovers: values.goal === 'MaximizeCoverage',
      count: addsFacilities ? values.candidateCount : 0,
      penalty: 10 * highestCost + 1,
    })
    const unitCost = costPerUnit(values.maxTravelRangeUnits, travelOptions)
    const served = demandStops.flatMap(({ id, at }, index) => {
      const best = selected.reduce(
        (best, candidate) => (costs[candidate][index] < costs[best][index] ? candidate : best),
        selected[0],
      )
      const cost = costs[best][index]
      if (cost === Number.POSITIVE_INFINITY) return []
      const line = { type: 'LineString', coordinates: [facilities[best].at, at] }
      return [{ id, best, demand: demand[index], cost: cost / unitCost, line }]
    })
    if (served.length < demandStops.length)
      workspace.run.warn(
        `Locations not served by any facility: ${demandStops.length - served.length} of ${demandStops.length}.`,
      )
    const rows = selected.map((facilityIndex) => {
      const locations = served.filter(({ best }) => best === facilityIndex)
      const sum = locations.reduce((sum, { demand }) => sum + demand, 0)
      return [
        facilities[facilityIndex].at,
        facilities[facilityIndex].name,
        facilityIndex < required.length ? 'Required' : 'Chosen',
        locations.length,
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
      assignedFacilitiesLayer: await workspace.createTable({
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
        ) => `SELECT ST_SetSRID(ST_MakePoint((record->0->>0)::float8, (record->0->>1)::float8), 3857), record->>1, record->>2, (record->>3)::int, (record->>4)::float8
          FROM ${rowsFrom(values.add(JSON.stringify(rows), 'text'))} ORDER BY index`,
      }),
      allocatedDemandLocationsLayer: await workspace.createTable({
        name: `${input.name} with their facilities`,
        geometryType: input.geometryType,
        fields: withColumnNames([...copied, facility, cost]),
        select: (values) => `SELECT input.shape${columnsIn('input', copied)}, record->>1, (record->>2)::float8
          FROM ${rowsFrom(values.add(JSON.stringify(links), 'text'))} JOIN ${input.table} AS input ON input."OBJECTID" = (record->>4)::int ORDER BY index`,
      }),
      allocationLinesLayer: await workspace.createTable({
        name: `Lines to ${input.name}`,
        geometryType: 'corvaneGeometryPolyline',
        fields: [facility, cost, decimal('DEMAND', 'Demand')],
        select: (
          values,
        ) => `SELECT ST_SetSRID(ST_GeomFromGeoJSON(record->0), 3857), record->>1, (record->>2)::float8, (record->>3)::float8
          FROM ${rowsFrom(values.add(JSON.stringify(links), 'text'))} ORDER BY index`,
      }),
    }

    async function read(text: string | undefined, parameter: string): Promise<Stop[]> {
      return text ? stopsIn(workspace, await workspace.read(text, parameter), maxFacilities) : []
    }

    async function demandOf(name: string): Promise<number[]> {
      const field = quote(findNumericField(input, name, 'demandField').name)
      const rows = await workspace.select<{ value: number }>(
        input,
        `SELECT greatest(0, coalesce(${field}, 0))::float8 AS value FROM part WHERE shape IS NOT NULL ORDER BY "OBJECTID"`,
      )
      return rows.map(({ value }) => value)
    }
  },
})
