import RadioBtn from 'kesto/controls/RadioBtn'
import type { Section } from '../controls'

export default ((show) => {
  for (const label of ['Small', 'Medium', 'Large'])
    show(label, new RadioBtn({ group: 'size', label, checked: label === 'Medium' }))
}) satisfies Section
