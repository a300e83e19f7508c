import FeaturelayerServiceChooserContent from 'kesto/controls/_FeaturelayerServiceChooserContent'
import GeocodeServiceChooserContent from 'kesto/controls/_GeocodeServiceChooserContent'
import GpServiceChooserContent from 'kesto/controls/_GpServiceChooserContent'
import QueryableServiceChooserContent from 'kesto/controls/_QueryableServiceChooserContent'
import Message from 'kesto/controls/Message'
import Popup from 'kesto/controls/Popup'
import type { Section } from '../controls'

export default ((show, open) => {
  const servicesUrl = `${location.origin}/server/rest/services`
  const hostedUrl = `${location.origin}/demo/server/rest/services`
  const examples = {
    'several layers and tables': new FeaturelayerServiceChooserContent({ url: servicesUrl, multiple: true }),
    'layers that support queries': new QueryableServiceChooserContent({ url: hostedUrl }),
    tasks: new GpServiceChooserContent({ url: servicesUrl }),
    'geocoding services': new GeocodeServiceChooserContent({ url: servicesUrl }),
    'a server that doesn’t respond': new FeaturelayerServiceChooserContent({
      url: servicesUrl.replace('/server', '/switch/status:503/server'),
    }),
  }
  for (const [caption, content] of Object.entries(examples)) {
    content.on('ok', (items) => new Message({ text: items.map(({ url }) => url).join('\n') }))
    show(caption, content, { width: 560 })
  }
  open('in a pop-up', () => {
    const content = new FeaturelayerServiceChooserContent({
      url: hostedUrl,
      style: 'width: 100%; height: 100%',
    })
    const popup = new Popup({ title: 'Select a layer', width: 640, height: 560, content })
    for (const event of ['ok', 'cancel'] as const) content.on(event, () => popup.close())
    void content.setUrl(hostedUrl)
  })
}) satisfies Section
