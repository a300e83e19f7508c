import Reader from '../../printing/Reader'
import ServiceFault from '../../ServiceFault'
import { fieldsOf, shapeParameters, shapes, tableFrom } from '../shapes'
import task, { type FeatureSet } from '../Task'

const fields = fieldsOf({ STREET: 'Street' }, { MEASUREMENTS: 'Measurements' })

/** Fails midway, because the survey has lost its data. */
export default task({
  label: 'Rate Street Noise',
  description: 'Finds the noise measurements along the streets in an area.',
  inputs: {
    Area: {
      label: 'Area',
      dataType: 'GPFeatureRecordSetLayer',
      geometryType: 'corvaneGeometryPolygon',
    },
  },
  outputs: { Streets: { label: 'Streets', dataType: 'GPRecordSet', fields } },
  async run({ Area }, run) {
    const { database } = run.context
    const streets = await database.query<{ STREET: string; box: string }>(
      `SELECT "NAME" AS "STREET", concat_ws(',', ST_XMin(part), ST_YMin(part), ST_XMax(part), ST_YMax(part)) AS box
      FROM (SELECT "NAME", ST_Expand(ST_Extent(ST_Intersection(streets.shape, area.shape)), 30) AS part
        FROM streets JOIN ${shapes} AS area ON ST_Intersects(streets.shape, area.shape) GROUP BY "OBJECTID") AS parts
      ORDER BY "NAME"`,
      await shapeParameters(database, Area, 'Area'),
    )
    run.info(`Streets in the area: ${streets.length}.`)
    if (!streets.length) run.warn('There are no streets in the area.')
    const surveyUrl = `${run.origin}/server/rest/services/Surveys/MapServer/0/query`
    const reader = new Reader(run)
    const rows = []
    for (const { STREET, box } of streets) {
      const parameters = {
        geometry: box,
        geometryType: 'corvaneGeometryEnvelope',
        inSR: 102100,
        returnGeometry: false,
      }
      const { features } = await reader.json<FeatureSet>(surveyUrl, parameters).catch((error: Error) => {
        throw new ServiceFault(500, `The measurements for ${STREET} can't be read. ${error.message}`)
      })
      rows.push({ STREET, MEASUREMENTS: features.length })
    }
    return { Streets: tableFrom(rows, fields) }
  },
})
