import ExtentChooser from 'kesto/controls/ExtentChooser'
import type { Section } from '../controls'

export default ((show) => {
  const size = { width: 480, height: 300 }
  const portalUrl = `${location.origin}/portal`
  const itemId = 'demonstration'
  show('the initial extent of the web map', new ExtentChooser({ portalUrl, itemId }), size)
  const initExtent = {
    xmin: -1.2e6,
    ymin: 4.3e6,
    xmax: 4.4e5,
    ymax: 5.4e6,
    spatialReference: { wkid: 102100 },
  }
  show('a given extent', new ExtentChooser({ portalUrl, itemId, initExtent }), size)
  show('a web map that doesn’t exist', new ExtentChooser({ portalUrl, itemId: 'nothing' }), size)
}) satisfies Section
