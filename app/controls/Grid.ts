import FeatureLayer from 'corvane/layers/FeatureLayer'
import fieldText, { linkedText } from 'corvane/layers/fieldText'
import Grid, { type GridColumn } from 'kesto/controls/Grid'
import FeatureLayerQueryStore from 'kesto/controls/grid/FeatureLayerQueryStore'
import MemoryStore from 'kesto/controls/grid/MemoryStore'
import type { Section } from '../controls'

const citiesUrl = '/server/rest/services/World/FeatureServer/0'

export default (async (show) => {
  const layer = new FeatureLayer(citiesUrl)
  await new Promise((resolve) => layer.once('load', resolve))
  const columns = layer.fields.map(
    ({ name, alias, type }): GridColumn => ({
      field: name,
      label: alias || name,
      sortable: true,
      align: /Integer|Double/.test(type) ? 'end' : undefined,
      get: (row) => fieldText(row, name, layer),
    }),
  )
  const totalCount = await layer.queryCount({ where: '1=1' })
  const openStore = (url: string) => {
    const source = new FeatureLayer(url, { resourceInfo: layer._json })
    return new FeatureLayerQueryStore({ layer: source, where: '1=1', totalCount, batchCount: 100 })
  }
  const size = { width: 760, height: 340 }
  const grid = show(
    `${totalCount.toLocaleString()} cities of a service`,
    new Grid({ label: 'Cities', columns, store: openStore(citiesUrl) }),
    size,
  )
  grid.selected = [2, 3, 5]
  show(
    'pages that fail to load',
    new Grid({ label: 'Cities', columns, store: openStore(`/switch/error:500${citiesUrl}`) }),
    size,
  )
  show(
    'local rows, with custom markup',
    new Grid({
      label: 'Parks',
      columns: [
        { field: 'name', label: 'Name', sortable: true },
        { field: 'size', label: 'Hectares', sortable: true, align: 'end' },
        {
          field: 'page',
          label: 'Page',
          formatter: (page) => linkedText(String(page)),
        },
      ],
      store: new MemoryStore(
        ['Lakeside', 'North wood', 'Old harbour'].map((name, id) => ({
          id,
          name,
          size: (id * 37) % 50,
          page: `https://example.com/parks/${id}`,
        })),
        'id',
      ),
    }),
    { width: 480, height: 180 },
  )
  const empty = new MemoryStore([], 'id')
  show('empty', new Grid({ label: 'None', columns, store: empty, empty: 'No results found.' }), {
    width: 480,
    height: 180,
  })
}) satisfies Section
