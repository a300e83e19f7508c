import GeocodeServiceChooserContent from 'kesto/controls/_GeocodeServiceChooserContent'
import LoadingShelter from 'kesto/controls/LoadingShelter'
import Message from 'kesto/controls/Message'
import Popup from 'kesto/controls/Popup'
import type { LocatorSource } from '../SearchConfig'
import utils, { type GeocoderDescription } from '../utils'
import type texts from './nls/strings.json'

type SelectedLocator = Required<Pick<LocatorSource, 'url' | 'name' | 'singleLineFieldName'>>

/** Lets the user select a geocoding service by URL. If it can't search addresses, the dialog stays open. */
export default function openLocatorDialog(
  nls: typeof texts,
  url: string,
  onSelect: (locator: SelectedLocator, description: GeocoderDescription) => void,
): Popup {
  const chooser = new GeocodeServiceChooserContent({ url })
  const popup = new Popup({
    title: nls.setGeocoderURL,
    width: 640,
    autoHeight: true,
    content: chooser,
  })
  const shelter = popup.own(new LoadingShelter({ hidden: true }))
  shelter.placeAt(popup.contentContainerNode)
  popup.own(chooser).startup()
  chooser.on('cancel', () => popup.close())
  chooser.on('ok', async ([item]) => {
    if (!item?.url) return
    const { url } = item
    shelter.show()
    try {
      const description = (item.definition as GeocoderDescription) ?? (await utils.describeGeocoder(url))
      if (popup.destroyed) return
      const singleLineFieldName = description.singleLineAddressField?.name
      if (singleLineFieldName) {
        popup.close()
        onSelect({ url, name: utils.getGeocoderName(url), singleLineFieldName }, description)
      } else new Message({ text: nls.locatorWarning })
    } catch (error) {
      console.error(error)
      if (popup.destroyed) return
      new Message({ text: nls.invalidUrlTip.replace('${URL}', () => url) })
    } finally {
      shelter.hide()
    }
  })
  return popup
}
