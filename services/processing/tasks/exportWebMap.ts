import readLayouts, { mapOnly } from '../../printing/layouts'
import { type Format, formats } from '../../printing/pages'
import task from '../Task'

export default task({
  label: 'Export Web Map',
  description: 'Creates a printable map, with or without a layout.',
  inputs: {
    Web_Map_as_JSON: {
      label: 'Map',
      dataType: 'GPString',
      description: 'The content of the map, with the text, scale and size of the page.',
    },
    Format: { label: 'Format', dataType: 'GPString', value: 'PDF', choices: formats },
    Layout_Template: {
      label: 'Layout',
      dataType: 'GPString',
      value: 'A4 Landscape',
      choices: ({ folder }) => [...readLayouts(folder).map(({ name }) => name), mapOnly],
    },
  },
  outputs: { Output_File: { label: 'Printed map', dataType: 'GPDataFile' } },
  async run({ Web_Map_as_JSON, Format, Layout_Template }, run) {
    const layout = readLayouts(run.context.folder).find(({ name }) => name === Layout_Template)
    const printRequest = { map: Web_Map_as_JSON, layout, format: Format as Format }
    const { title, type, data } = await run.print(printRequest)
    const extension = Format.replace(/\d+$/, '').toLowerCase()
    return { Output_File: { url: await run.storeFile({ name: `${title}.${extension}`, type, data }) } }
  },
})
