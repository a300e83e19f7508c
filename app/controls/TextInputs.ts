import Search from 'kesto/controls/Search'
import ServiceURLInput from 'kesto/controls/ServiceURLInput'
import URLInput from 'kesto/controls/URLInput'
import NumberBox from 'toolkit/NumberBox'
import ValidationTextBox from 'toolkit/ValidationTextBox'
import type { Section } from '../controls'

export default ((show) => {
  const size = { width: 320 }
  const services = `${location.origin}/server/rest/services`
  show('text', new ValidationTextBox({ value: 'Rivers', label: 'Name' }), size)
  show('with a placeholder', new ValidationTextBox({ placeholder: 'Name', label: 'Name' }), size)
  show('disabled', new ValidationTextBox({ value: 'Rivers', disabled: true, label: 'Name' }), size)
  show('number', new NumberBox({ value: 2.5, min: 1, max: 10, label: 'Size' }), size)
  show('search', new Search({ placeholder: 'Find a place' }), size)
  show('URL', new URLInput({ value: services, label: 'Address' }), size)
  show('an invalid URL', new URLInput({ value: 'www.example.com', label: 'Address' }), size).validate()
  show('service', new ServiceURLInput({ label: 'Service' }), size).value = services
  show('a service that doesn’t exist', new ServiceURLInput({ label: 'Service' }), size).value =
    `${services}/Nothing/MapServer`
}) satisfies Section
