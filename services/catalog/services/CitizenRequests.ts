import { coded } from '../../database/fields'
import comments from '../../database/tables/comments'
import requests, { requestKinds } from '../../database/tables/requests'
import { toMany, toOne } from '../relationships'
import source from '../source'
import { type Color, marker, uniqueValues } from '../symbols'
import template from '../template'
import type { ServiceEntry } from '../types'

const colors: Color[] = [
  [200, 70, 60, 255],
  [235, 170, 40, 255],
  [47, 160, 138, 255],
  [110, 90, 170, 255],
]
const kinds = Object.entries(requestKinds).map(([code, [name]]) => ({ code: Number(code), name }))

const inherited = { type: 'inherited' as const }
const graffiti = 4
/** Graffiti is removed on the next round, and isn't assigned to anyone. */
const quickStatus = coded('GraffitiStatus', { new: 'New', done: 'Done' })

const service: ServiceEntry = {
  name: 'CitizenRequests',
  description: 'Problems that citizens report to the city: potholes, street lights, trees and graffiti',
  copyright: 'Fictional data',
  hosted: true,
  kinds: ['FeatureServer'],
  editable: true,
  layers: [
    {
      id: 0,
      name: 'Requests',
      description: 'Citizen reports',
      ...source(requests),
      displayField: 'DESCRIPTION',
      hasAttachments: true,
      renderer: uniqueValues(
        'KIND',
        kinds.map(({ code, name }, index) => [
          code,
          name,
          marker(colors[index], 10, [255, 255, 255, 255], 1.2),
        ]),
        marker([120, 120, 120, 255], 10),
      ),
      typeIdField: 'KIND',
      types: kinds.map(({ code, name }) => ({
        id: code,
        name,
        domains: { STATUS: code === graffiti ? quickStatus : inherited, PRIORITY: inherited },
        templates: [template(name, 'Point', { KIND: code, STATUS: 'new', PRIORITY: code === 3 ? 1 : 3 })],
      })),
      relationships: [toMany(0, 'Comments', 1, 'OBJECTID', 'REQUEST_ID')],
    },
    {
      id: 1,
      name: 'Comments',
      ...source(comments),
      displayField: 'COMMENT',
      relationships: [toOne(0, 'Request', 0, 'REQUEST_ID', 'OBJECTID')],
    },
  ],
}
export default service
