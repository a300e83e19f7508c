import portalUrlUtils from '../portalUrlUtils'
import type { ChosenItem } from './_BasicServiceBrowser'
import GpServiceChooserContent from './_GpServiceChooserContent'
import type { ChooserFromPortalOptions } from './_ServiceChooserFromPortal'
import SourcePicker from './_SourcePicker'
import GpChooserFromPortal from './GpChooserFromPortal'

/** Milliseconds: the browser puts the focus on the radio button first. */
const focusDelay = 50

/** Chooses geoprocessing tasks from a portal's item or by a service's address. */
export default class GpSource extends SourcePicker<ChosenItem> {
  declaredClass = 'kesto.controls.GpSource'
  readonly gpcPortal: GpChooserFromPortal
  readonly gpcUrl: GpServiceChooserContent

  constructor(
    { multiple = false, portalUrl = '', ...options }: ChooserFromPortalOptions = {},
    node?: HTMLElement | string | null,
  ) {
    const texts = kestoNls.gpSource
    const gpcPortal = new GpChooserFromPortal({ multiple, portalUrl })
    const gpcUrl = new GpServiceChooserContent({ multiple })
    super(
      {
        portal: {
          label: portalUrlUtils.isOnline(portalUrl) ? texts.selectFromOnline : texts.selectFromPortal,
          tip: texts.chooseItem,
          nextTip: texts.chooseTask,
          chooser: gpcPortal,
        },
        url: {
          label: texts.serviceUrl,
          tip: texts.setServiceUrl,
          chooser: gpcUrl,
          onShow: () => setTimeout(() => gpcUrl.destroyed || gpcUrl.focusInput(), focusDelay),
        },
      },
      { ...options, label: texts.way },
      node,
    )
    this.gpcPortal = gpcPortal
    this.gpcUrl = gpcUrl
    this.domNode.classList.add('kesto-gp-source')
  }
}
