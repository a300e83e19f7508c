import usng from 'libs/usng/utils'
import { beforeAll, expect, test } from 'vitest'
import cs from './cs.json'
import srUtils from './srUtils'
import unitUtils from './unitUtils'
import utils from './utils'
import wkidUtils from './wkidUtils'

const modules = [srUtils, utils]

beforeAll(async () => {
  expect(modules.map((module) => [module.isValidWkid(4326), module.getCSUnit(4326)])).toEqual(
    [[], []].map(() => [undefined, undefined]),
  )
  await Promise.all(modules.map((module) => module.loadResource()))
})

test('units are converted by name, in upper or lower case', () => {
  expect(unitUtils.convertUnit('foot', 'meter', 1)).toBe(0.3048)
  expect(unitUtils.getUnitRate('KILOMETERS', 'MILES')).toBe(1000 / 1609.344)
  expect(unitUtils.isProjectUnit('chain_sears_1922_truncated')).toBe(true)
  expect(unitUtils.isGeographicUnit('usng')).toBe(true)
  expect(unitUtils.convertUnit('METER', 'constructor', 1)).toBeNaN()
  expect(unitUtils.getProjectUnits()).toHaveLength(23)
})

test('both tables have the same facts about every coordinate system, with units that can be converted', () => {
  expect(cs.wkids.length).toBeGreaterThan(7000)
  for (const wkid of cs.wkids) {
    const [listed, parsed] = modules.map((module) => ({
      label: module.getSRLabel(wkid),
      unit: module.getCSUnit(wkid),
      isProjected: module.isProjectedCS(wkid),
      isGeographic: module.isGeographicCS(wkid),
      base: module.getGeoCSByProj(wkid),
    }))
    expect(parsed).toEqual(listed)
    const { unit, isProjected, isGeographic, base } = listed!
    expect(isProjected ? unitUtils.isProjectUnit(unit!) : unitUtils.isGeographicUnit(unit!)).toBe(true)
    expect(isGeographic).toBe(!isProjected)
    expect(srUtils.isGeographicCS(base!)).toBe(isProjected)
  }
})

test.each(modules)('looks up coordinate systems by ID %#', (module) => {
  expect(module.getCSUnit(2263)).toBe('FOOT_US')
  expect(module.getGeoCSByProj(2263)).toBe(4269)
  expect(module.isSameSpheroid(3857, 4326)).toBe(true)
  expect(module.isSameSpheroid(2263, 4326)).toBe(false)
  expect(module.isSameSpheroid(1, 1)).toBe(false)
  expect(module.isSameSR(102100, 3857)).toBe(true)
  expect([module.getSpheroidStr(1), module.isProjectedCS(1), module.getSRLabel(1)]).toEqual([
    null,
    false,
    undefined,
  ])
  expect(module.getAllCSUnits()).toContain('YARD_SEARS')
  expect(module.getTransformationLabel(1188)).toBe('NAD83 to WGS 84 (1)')
  expect([module.isValidTfWkid(1), module.getTransformationLabel(1)]).toEqual([false, ''])
})

test('the well-known text of a projected system contains that of its geographic system', () => {
  expect(utils.getSpheroidStr(32633)).toBe(utils.getCSStr(4326))
})

test('IDs can be compared without loading a table', () => {
  expect(wkidUtils.standardizeWkid('102100')).toBe(3857)
  expect(wkidUtils.standardizeWkid('4326')).toBe(4326)
  expect(wkidUtils.isSameSR(102100, 3857)).toBe(true)
  expect(wkidUtils.isSameSR(4326, 3857)).toBe(false)
  expect(wkidUtils.isSameSR(1, 2)).toBe(true)
  expect(wkidUtils.indexOfWkid('4326' as never)).toBe(-1)
})

test('grid references are converted to locations', () => {
  const location = usng.lookupMgrs('18s uj 23480 06470')
  expect(location).toMatchObject({ text: '18S UJ 23480 06470' })
  expect(location!.latitude).toBeCloseTo(38.8895, 3)
  expect(location!.longitude).toBeCloseTo(-77.0352, 3)
  for (const text of ['', '12 Main Street', '99ZZZ', 'Springfield', '18SUJ234'])
    expect(usng.lookupMgrs(text)).toBeNull()
})
