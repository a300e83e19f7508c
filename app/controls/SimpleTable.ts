import SimpleTable, { type SimpleTableField } from 'kesto/controls/SimpleTable'
import type { Section } from '../controls'

const fields: SimpleTableField[] = [
  { name: 'show', title: 'Show', type: 'checkbox', width: 90 },
  { name: 'name', title: 'Name', type: 'text', unique: true },
  { name: 'alias', title: 'Alias', type: 'text', editable: true },
  { name: 'first', title: 'First', type: 'radio', width: 60 },
  {
    name: 'actions',
    title: 'Actions',
    type: 'actions',
    width: 126,
    actions: ['up', 'down', 'edit', 'delete'],
  },
]

export default ((show) => {
  const table = show('as high as its rows', new SimpleTable({ fields }), { width: 620 })
  const names = ['Rivers', 'Railways & trams', 'Roads', 'Municipal boundaries of the whole region']
  for (const [i, name] of names.entries())
    table.addRow({ show: i === 3 ? null : i !== 1, name, alias: name, first: i === 0 })
  table.selectRow(table.getRows()[1]!)

  const large = show('5,000 rows', new SimpleTable({ fields, autoHeight: false }), {
    width: 480,
    height: 220,
  })
  for (let i = 1; i <= 5000; i++) large.addRow({ show: i % 3 > 0, name: `Field ${i}`, alias: `Alias ${i}` })
}) satisfies Section
