import type Handle from 'toolkit/Handle'
import Graphic from '../../graphic'
import { substitute } from '../../lang'
import type CorvaneMap from '../../map'
import jsapi from '../../nls/jsapi'
import keepWork, { takeKept } from '../../unsaved/keepWork'
import offerRetry from '../../unsaved/offerRetry'
import quote from '../../unsaved/quote'
import deliverReport, { type KeptReport } from './deliverReport'

/** Sends the reports that pages of this application hadn't sent when they were closed. */
export default function resumeReports(map: CorvaneMap): Promise<void> {
  return takeKept<KeptReport>(
    ({ kind }) => kind === 'report',
    (report) => resumeReport(map, report, report.isDraft ? new Error('') : undefined),
  )
}

/** Sends a report whose form is closed. If this fails, or if the report was never sent, the map offers to send it. */
export function resumeReport(
  map: CorvaneMap,
  { address, user, ...report }: Omit<KeptReport, 'user'> & { user?: string },
  failure?: Error,
): void {
  let offer: Handle | undefined
  let isLeft = false
  const kept = keepWork<KeptReport>({
    address,
    user,
    read: () => report,
    letGo() {
      isLeft = true
      offer?.remove()
    },
  })
  const tell = ({ message }: Error) => {
    const { resourceName: layer, notes } = report.attributes
    const text = substitute(
      { layer, reason: report.isDraft ? quote(notes ?? '') : message },
      jsapi.widgets.editor.saving.NLS_notReported,
    )
    const place = new Graphic(report.graphic).geometry!
    offer = offerRetry(
      map,
      text.trim(),
      [place],
      (isAsked) => void send(isAsked),
      () => kept.remove(),
      report.isDraft,
    )
  }
  const send = async (isAsked: boolean) => {
    try {
      if (!kept.maySend(isAsked)) throw new Error('')
      report.isDraft = false
      await deliverReport(address, report)
      kept.remove()
    } catch (error) {
      report.isUnsure = true
      if (!isLeft) tell(error as Error)
    }
  }
  if (failure) tell(failure)
  else void send(false)
}
