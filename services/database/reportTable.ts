import { coded, date, integer, objectId, smallInteger, text } from './fields'
import type Table from './Table'
import type { GeometryTypeName, TableRecord } from './Table'

interface Status {
  name: string
  phase: number
  /** The codes of the statuses that can follow. */
  next: number[]
}

export const phases = { 2: 'Review', 4: 'Correction', 6: 'Verification' }

/** The statuses of a report, by code. */
export const statuses: Record<number, Status> = {
  0: { name: 'Unknown', phase: 2, next: [2, 3, 11, 12] },
  1: { name: 'Reviewed', phase: 2, next: [2, 3] },
  2: { name: 'Resolved', phase: 4, next: [4, 6] },
  3: { name: 'Mark As Exception', phase: 4, next: [9, 6] },
  4: { name: 'Acceptable', phase: 6, next: [6] },
  6: { name: 'Unacceptable', phase: 2, next: [2, 3] },
  9: { name: 'Exception', phase: 6, next: [6] },
  10: { name: 'New', phase: 2, next: [11, 12] },
  11: { name: 'Passed', phase: 6, next: [12] },
  12: { name: 'Failed', phase: 6, next: [11] },
}

const statusNames = Object.entries(statuses).map(([code, { name }]): [number, string] => [Number(code), name])
const phaseNames = Object.entries(phases).map(([code, name]): [number, string] => [Number(code), name])

const phaseCases = Object.entries(statuses).map(([code, { phase }]) => `WHEN ${code} THEN ${phase}`)

const geometryTypes: GeometryTypeName[] = [
  'corvaneGeometryPoint',
  'corvaneGeometryPolyline',
  'corvaneGeometryPolygon',
]

/** A table with reports about errors in the data, for one layer of points, lines, or areas. */
export default function reportTable(
  name: string,
  geometryType: GeometryTypeName,
  records: () => Iterable<TableRecord>,
): Table {
  const index = geometryTypes.indexOf(geometryType)
  return {
    name,
    geometryType,
    records,
    fields: [
      objectId,
      // A unique number for each report across all layers.
      integer('recordid', 'Report', {
        computed: `"OBJECTID" * ${geometryTypes.length} + ${index}`,
        editable: false,
      }),
      integer('sessionid', 'Session', { nullable: false, defaultValue: 1 }),
      text('origintable', 'Layer', 128),
      integer('featureid', 'Feature'),
      text('subtype', 'Subtype', 128),
      text('reviewstatus', 'What is wrong', 128),
      text('notes', 'Notes', 10_000),
      smallInteger('severity', 'Severity (1 is highest)', {
        defaultValue: 5,
        domain: { type: 'range', name: 'Severity', range: [1, 5] },
      }),
      smallInteger('lifecyclestatus', 'Status', {
        nullable: false,
        defaultValue: 1,
        domain: coded('LifecycleStatus', statusNames),
      }),
      smallInteger('lifecyclephase', 'Phase', {
        computed: `CASE lifecyclestatus ${phaseCases.join(' ')} END`,
        editable: false,
        domain: coded('LifecyclePhase', phaseNames),
      }),
      text('batchjobcheckgroup', 'Group of checks', 128),
      text('checktitle', 'Check', 128),
      text('reviewtechnician', 'Reported by', 128),
      date('reviewdateutc', 'Reported on'),
      text('correctiontechnician', 'Corrected by', 128),
      date('correctiondateutc', 'Corrected on'),
      text('verificationtechnician', 'Verified by', 128),
      date('verificationdateutc', 'Verified on'),
    ],
  }
}
