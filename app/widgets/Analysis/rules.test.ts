import type { PortalSelf } from 'kesto/Portal'
import Role from 'kesto/Role'
import { expect, test } from 'vitest'
import type { LayerResult } from './layerUtil'
import PortalAnalysis from './PortalAnalysis'
import toolSettings from './toolSettings'
import toolValidate from './toolValidate'
import VersionManager from './VersionManager'

const analysisPrivileges = [
  'portal:user:createItem',
  'portal:publisher:publishFeatures',
  'premium:user:spatialanalysis',
]
const networkPrivilege = 'premium:user:networkanalysis'
const services = Object.fromEntries(
  ['routingUtilities', 'asyncRoute', 'asyncServiceArea'].map((name) => [name, { url: 'x' }]),
)
const withService = { isPortal: true, helperServices: { ...services, analysis: { url: 'x' } } }

test.each<[role: string, privileges: string[], self: PortalSelf, may: boolean, missing?: string[]]>([
  ['org_admin', [], {}, true, ['od']],
  ['org_publisher', [], { isPortal: true }, false],
  [
    'org_publisher',
    [networkPrivilege],
    withService,
    true,
    ['networkanalysis', 'planroutes', 'elevation', 'flying'],
  ],
  ['org_user', analysisPrivileges, {}, false],
  ['made-here', analysisPrivileges, {}, true],
  ['made-here', analysisPrivileges.slice(1), {}, false, ['od']],
])(
  'role %s with privileges %j on portal %j may run analyses: %s',
  (id, privileges, self, may, missing = []) => {
    const role = new Role({ id, role: id })
    role.setPrivileges(privileges)
    const analysis = new PortalAnalysis(role, self)
    expect(analysis.canPerformAnalysis()).toBe(may)
    expect(analysis.hasPrivileges()).toBe(true)
    expect(analysis.hasPrivileges([])).toBe(true)
    const all = ['od', 'drivetimearea', 'networkanalysis', 'planroutes', 'elevation', 'flying']
    if (self === withService) expect(all.filter((name) => !analysis.hasPrivileges([name]))).toEqual(missing)
    else for (const name of missing) expect(analysis.hasPrivileges([name])).toBe(false)
  },
)

const layer = (kind: string, index: number) => ({ id: String(index), geometryType: `corvaneGeometry${kind}` })

test.each<[kinds: string[], possible: string[], others: string[]]>([
  [['Point'], ['CreateBuffers', 'TraceDownstream'], ['AggregatePoints', 'FindNearest', 'MergeLayers']],
  [['Polygon', 'Polygon'], ['MergeLayers', 'SummarizeWithin', 'OverlayLayers'], ['AggregatePoints']],
  [['Multipoint', 'Polygon'], ['AggregatePoints'], ['MergeLayers', 'CreateDriveTimeAreas']],
  [['Polyline'], ['CalculateDensity'], ['InterpolatePoints']],
])('a map with layers of types %j supports %j, but not %j', (kinds, possible, others) => {
  const layers = { layerObjects: kinds.map(layer) } as unknown as LayerResult
  const privilegeUtil = { getUser: () => null, isAdmin: () => false }
  const isValid = (name: string) =>
    toolValidate.isValid(layers, toolSettings.findToolSetting(name)!, privilegeUtil)
  expect(possible.filter((name) => !isValid(name))).toEqual([])
  expect(others.filter(isValid)).toEqual([])
})

test.each<[layer: object, isAdmin: boolean, capabilities: string | undefined]>([
  [{ declaredClass: 'corvane.layers.CSVLayer', capabilities: 'Query' }, false, 'Query,Extract'],
  [{ declaredClass: 'corvane.layers.GeoRSSLayer' }, false, 'Extract'],
  [{ url: 'https://a.b/ours/rest', capabilities: 'Query,Extract' }, true, 'Query,Extract'],
  [{ url: 'https://a.b/ours/rest' }, false, undefined],
  [{ url: 'https://a.b/theirs/rest' }, true, undefined],
])('layer %j with isAdmin %s gets the capabilities %s', (layerObject, isAdmin, capabilities) => {
  const layers = {
    layerInfos: [{ id: 'a', layerObject, getSubLayers: () => [] }],
    layerInfosObject: { getMapNotesLayerInfoArray: () => [] },
  } as unknown as LayerResult
  const privilegeUtil = { getUser: () => ({ username: 'x', orgId: 'ours' }), isAdmin: () => isAdmin }
  expect(toolValidate.extractAvailable(layers, privilegeUtil)).toBe(!!capabilities)
  expect((layerObject as { capabilities?: string }).capabilities).toBe(capabilities)
})

test('a stored configuration gets new options, and keeps the old ones', () => {
  const old = { analysisTools: [{ name: 'MergeLayers', toolLabel: 'Join', allowToExport: true }] }
  expect(new VersionManager().upgrade(old, '1.2', '1.3')).toEqual({
    analysisTools: [
      {
        name: 'MergeLayers',
        toolLabel: 'Join',
        allowToExport: true,
        showHelp: true,
        showCredits: true,
        showChooseExtent: true,
        showReadyToUseLayers: true,
      },
    ],
  })
})

test('changing a definition doesn’t affect the original', () => {
  const found = toolSettings.findToolSetting('AggregatePoints')!
  found.title = 'x'
  expect(toolSettings.findToolSetting('AggregatePoints')).toMatchObject({ id: 0, title: 'aggregateTool' })
  expect(toolSettings.findToolSetting('aggregatePoints')).toBeNull()
  expect([{}, { id: 23 }, { id: -1 }, { id: 22 }].map(toolSettings.getToolName)).toEqual([
    ...[null, null, null],
    'TraceDownstream',
  ])
})
