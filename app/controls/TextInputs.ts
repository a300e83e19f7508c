import Search from 'kesto/controls/Search'
import ServiceURLInput from 'kesto/controls/ServiceURLInput'
import URLInput from 'kesto/controls/URLInput'
import NumberBox from 'toolkit/NumberBox'
import ValidationTextBox from 'toolkit/ValidationTextBox'
import type { Section } from '../controls'

export default ((show) => {
  const room = { width: 320 }
  const services = `${location.origin}/server/rest/services`
  show('text', new ValidationTextBox({ value: 'Rivers', label: 'Name' }), room)
  show('with a placeholder', new ValidationTextBox({ placeholder: 'Name', label: 'Name' }), room)
  show('disabled', new ValidationTextBox({ value: 'Rivers', disabled: true, label: 'Name' }), room)
  show('number', new NumberBox({ value: 2.5, min: 1, max: 10, label: 'Size' }), room)
  show('search', new Search({ placeholder: 'Find a place' }), room)
  show('URL', new URLInput({ value: services, label: 'Address' }), room)
  show('an invalid URL', new URLInput({ value: 'www.example.com', label: 'Address' }), room).validate()
  show('service', new ServiceURLInput({ label: 'Service' }), room).value = services
  show('a service that doesn’t exist', new ServiceURLInput({ label: 'Service' }), room).value =
    `${services}/Nothing/MapServer`
}) satisfies Section
