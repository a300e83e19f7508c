import { date, objectId, text } from '../fields'
import type Table from '../Table'

/** The sessions in which data is reviewed. A session's number is its record's ID. */
const table: Table = {
  name: 'review_sessions',
  fields: [
    objectId,
    text('sessionname', 'Session', 128, { nullable: false }),
    text('username', 'Opened by', 128),
    text('versionname', 'Version', 128),
    date('opened', 'Opened on'),
  ],
  *records() {
    const sessions = ['Citizen Reports', 'Street Field Check', 'Automatic Checks']
    for (const [month, sessionname] of sessions.entries())
      yield { attributes: { sessionname, username: 'publisher', opened: Date.UTC(2025, month, 6, 15) } }
  },
}
export default table
