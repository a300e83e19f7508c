/*
 * Checks how a service's replies become a task's description and then its configuration, with
 * `mockToolService` supplying the replies. The table varies the service's own reply and its upload
 * information; the later tests follow parameters into a configuration and check when results can
 * be shared.
 */
import { afterEach, expect, test, vi } from 'vitest'
import createTaskConfig from './createTaskConfig'
import mockToolService, { service, task } from './mockToolService.fixture'
import utils from './utils'

// Keeps one test's mocked replies from reaching the next.
afterEach(() => vi.restoreAllMocks())

/**
 * The last two table rows differ in the map server's name: with `Work` the service can draw
 * results, with an empty name it can't, although both are asynchronous.
 */
const asynchronous = { executionType: 'corvaneExecutionTypeAsynchronous', resultMapServerName: 'Work' }
/**
 * The baseline that each row spreads and then overrides with what it expects to differ. The URL is
 * added in the assertion.
 */
const noSupport = { currentVersion: 0, hasResultMapServer: false, supportsUpload: false }

// Each row holds a title, a suffix for the task's URL, the service's reply, its upload information
// and the expected server information. An empty object as upload information already counts as
// support; undefined doesn't.
test.each([
  ['a service that doesn’t report its version', '', {}, undefined, noSupport],
  [
    'a service that accepts uploads',
    '',
    { currentVersion: 10.1 },
    {},
    { ...noSupport, currentVersion: 10.1, supportsUpload: true },
  ],
  [
    'a newer service that doesn’t accept uploads',
    '/',
    { currentVersion: 11 },
    undefined,
    { ...noSupport, currentVersion: 11 },
  ],
  [
    'a service that can draw results',
    '?from=a/b',
    asynchronous,
    undefined,
    { ...noSupport, hasResultMapServer: true },
  ],
  [
    'a service that can’t draw results',
    '',
    { ...asynchronous, resultMapServerName: '' },
    undefined,
    noSupport,
  ],
])('finds out what a service supports: %s', async (_, urlSuffix, description, upload, expected) => {
  const requests = mockToolService({
    Dig: { name: 'Dig' },
    'Dig/': { name: 'Dig' },
    '': description,
    'uploads/info': upload!,
  })
  const result = await utils.getServiceDescription(task + urlSuffix)
  // The expected URL is the same for every row, so a trailing slash or a query in the task's URL
  // must not end up in it.
  expect(result).toEqual({
    name: 'Dig',
    serverInfo: { ...expected, url: service },
    useResultMapServer: expected.hasResultMapServer,
  })
  // Upload information is requested only if a version is reported: 10.1 and 11 lead to three
  // requests, a missing version to two.
  expect(requests).toHaveLength((description as { currentVersion?: number }).currentVersion ? 3 : 2)
})

test('a new task’s configuration shows all of its parameters', async () => {
  // `more` is spread last, so it can replace defaults such as the optional type or the display
  // name.
  const parameter = (name: string, dataType: string, direction: string, more = {}) => ({
    name,
    displayName: `The ${name}`,
    dataType,
    direction: `corvaneGPParameterDirection${direction}`,
    parameterType: 'corvaneGPParameterTypeOptional',
    ...more,
  })
  const description = { geometryType: 'corvaneGeometryPoint' }
  mockToolService({
    Dig: {
      name: 'Dig',
      helpUrl: 'https://tools.example/help',
      executionType: 'corvaneExecutionTypeSynchronous',
      parameters: [
        parameter('hole', 'GPFeatureRecordSetLayer', 'Output', { defaultValue: description }),
        parameter('depth', 'GPLong', 'Input', { parameterType: 'corvaneGPParameterTypeRequired' }),
        parameter('place', 'GPFeatureRecordSetLayer', 'Input', {
          displayName: 'The &lt;a href="/"&gt;place&lt;/a&gt;',
        }),
      ],
    },
    '': {},
  })
  const config = createTaskConfig(task, await utils.getServiceDescription(task))
  const shown = { visible: true, required: false }
  // The service lists `hole` first, but as an output it moves to its own list, while the inputs
  // keep their order. The escaped link in the name of `place` is reduced to its text.
  expect(config).toEqual({
    name: 'Dig',
    helpUrl: 'https://tools.example/help',
    taskUrl: task,
    isSynchronous: true,
    serverInfo: { ...noSupport, url: service },
    useResultMapServer: false,
    shareResults: true,
    inputParams: [
      { name: 'depth', label: 'The depth', dataType: 'GPLong', ...shown, required: true },
      {
        name: 'place',
        label: 'The place',
        dataType: 'GPFeatureRecordSetLayer',
        ...shown,
        featureSetMode: 'draw',
      },
    ],
    outputParams: [
      {
        name: 'hole',
        label: 'The hole',
        dataType: 'GPFeatureRecordSetLayer',
        ...shown,
        featureSetMode: 'draw',
        defaultValue: description,
      },
    ],
  })
  // This description has no parameters. `toThrow` with a string looks for it anywhere in the
  // error's message.
  expect(() => createTaskConfig(task, { serverInfo: config.serverInfo!, useResultMapServer: false })).toThrow(
    'read',
  )
})

test('results can be shared if at least one can become a layer or table', () => {
  const allows = (dataType: string, defaultValue?: unknown) =>
    utils.allowShareResult({ outputParams: [{ name: 'a', dataType, defaultValue }] })
  // A feature result needs a default value that tells its geometry type, so null isn't enough. A
  // table needs no default value.
  expect(allows('GPFeatureRecordSetLayer', null)).toBe(false)
  expect(allows('GPFeatureRecordSetLayer', { geometryType: 'corvaneGeometryPoint' })).toBe(true)
  expect(allows('GPRecordSet')).toBe(true)
  expect(allows('GPString')).toBe(false)
})
