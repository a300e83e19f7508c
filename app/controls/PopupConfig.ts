import PopupConfig from 'kesto/controls/PopupConfig'
import type { Section } from '../controls'

export default ((show) => {
  const fields = [
    { name: 'NAME', alias: 'Name', type: 'corvaneFieldTypeString' },
    { name: 'POP', alias: 'Population', type: 'corvaneFieldTypeInteger' },
    { name: 'CODE', type: 'corvaneFieldTypeString', visible: false },
  ]
  show('with a title', new PopupConfig({ title: 'City of ${NAME}', fields }), { width: 560 })
  show('without fields', new PopupConfig({ showTitle: false }), { width: 560 })
}) satisfies Section
