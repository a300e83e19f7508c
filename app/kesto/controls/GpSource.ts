import portalUrlUtils from '../portalUrlUtils'
import type { SelectedItem } from './_BasicServiceBrowser'
import GpServiceChooserContent from './_GpServiceChooserContent'
import type { ChooserFromPortalOptions } from './_ServiceChooserFromPortal'
import SourcePicker from './_SourcePicker'
import GpChooserFromPortal from './GpChooserFromPortal'

/** Milliseconds before the URL field gets the focus: the browser first moves it to the radio button. */
const focusDelay = 50

/** Lets the user select geoprocessing tasks from a portal item or by the URL of a service. */
export default class GpSource extends SourcePicker<SelectedItem> {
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
