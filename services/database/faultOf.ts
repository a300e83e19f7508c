import ServiceFault, { timeoutFault } from '../ServiceFault'
import { DatabaseError, isTimeout, noDataFound } from './Database'

/** Milliseconds between messages in the log that the disk is full. */
const logInterval = 60_000
let lastLoggedAt = Number.NEGATIVE_INFINITY

/** The fault that explains a failed statement to the caller. Undefined if the request wasn't the cause. */
export default function faultOf(error: unknown): ServiceFault | undefined {
  if (!(error instanceof DatabaseError)) return
  if (isTimeout(error)) return timeoutFault()
  const { code = '', message } = error
  if (code === noDataFound) return new ServiceFault(404, message)
  // Calculations with the caller's numbers can exceed what a number can hold.
  if (code.startsWith('22')) return new ServiceFault(400, 'A value is out of range.', [message])
  if (code.startsWith('54'))
    return new ServiceFault(400, 'The request is too complex. Try again with less data.', [message])
  if (code === '23505') return new ServiceFault(409, 'A record with this ID already exists.', [message])
  if (code === '53100') return diskFullFault()
  if (code === 'XX000') return new ServiceFault(400, 'The geometries can’t be processed.', [message])
  if (!code) return new ServiceFault(500, 'The data could not be processed.', [message])
}

/** Everyone who edits gets this error, but only someone who reads the log can fix it. */
function diskFullFault(): ServiceFault {
  const fault = new ServiceFault(500, 'The data disk is full.')
  if (performance.now() - lastLoggedAt > logInterval) {
    lastLoggedAt = performance.now()
    console.error(`${fault.message} New data can't be saved.`)
  }
  return fault
}
