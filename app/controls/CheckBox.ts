import CheckBox from 'kesto/controls/CheckBox'
import type { Section } from '../controls'

export default ((show) => {
  const label = 'Show <b>roads</b>'
  show('without a label', new CheckBox())
  show('with a label', new CheckBox({ text: label }))
  show('checked', new CheckBox({ text: label, checked: true }))
  show('disabled', new CheckBox({ text: label, status: false }))
  show('disabled and checked', new CheckBox({ text: label, status: false, checked: true }))
  show('a long label', new CheckBox({ text: 'Ask for the date each time that the query runs' }), {
    width: 180,
  })
}) satisfies Section
