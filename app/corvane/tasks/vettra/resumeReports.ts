import type Handle from 'toolkit/Handle'
import Graphic from '../../graphic'
import { substitute } from '../../lang'
import type CorvaneMap from '../../map'
import jsapi from '../../nls/jsapi'
import offerRetry from '../../unsaved/offerRetry'
import quote from '../../unsaved/quote'
import trackWork, { claimWork } from '../../unsaved/trackWork'
import deliverReport, { type UnsavedReport } from './deliverReport'

/** Sends the reports that pages of this application hadn't sent when they were closed. */
export default function resumeReports(map: CorvaneMap): Promise<void> {
  return claimWork<UnsavedReport>(
    ({ kind }) => kind === 'report',
    (report) => resumeReport(map, report, report.isDraft ? new Error('') : undefined),
  )
}

/** Sends a report whose form is closed. If this fails, or if the report was never sent, the map offers to send it. */
export function resumeReport(
  map: CorvaneMap,
  { address, user, ...report }: Omit<UnsavedReport, 'user'> & { user?: string },
  failure?: Error,
): void {
  let retryNotice: Handle | undefined
  let isReleased = false
  const tracked = trackWork<UnsavedReport>({
    address,
    user,
    read: () => report,
    release() {
      isReleased = true
      retryNotice?.remove()
    },
  })
  const showFailure = ({ message }: Error) => {
    const { resourceName: layer, notes } = report.attributes
    const text = substitute(
      { layer, reason: report.isDraft ? quote(notes ?? '') : message },
      jsapi.widgets.editor.saving.NLS_notReported,
    )
    const geometry = new Graphic(report.graphic).geometry!
    retryNotice = offerRetry(
      map,
      text.trim(),
      [geometry],
      (isManual) => void send(isManual),
      () => tracked.remove(),
      report.isDraft,
    )
  }
  const send = async (isManual: boolean) => {
    try {
      if (!tracked.canSend(isManual)) throw new Error('')
      report.isDraft = false
      await deliverReport(address, report)
      tracked.remove()
    } catch (error) {
      report.isUnsure = true
      if (!isReleased) showFailure(error as Error)
    }
  }
  if (failure) showFailure(failure)
  else void send(false)
}
