import FeatureSet from 'corvane/tasks/FeatureSet'
import CSVUtils from 'kesto/CSVUtils'
import ExportChooser from 'kesto/controls/ExportChooser'
import ExportProgress from 'kesto/export/ExportProgress'
import exportUtils, { type DataSourceOptions } from 'kesto/exportUtils'
import type { Section } from '../controls'

const towns = {
  spatialReference: { wkid: 102100 },
  features: [
    { geometry: { x: 1_492_000, y: 6_894_000 }, attributes: { name: 'Berlin', population: 3_755_251 } },
  ],
}
const citiesUrl = `${location.origin}/server/rest/services/World/MapServer/0`

export default ((show, open) => {
  const showButton = (caption: string, options: DataSourceOptions) => {
    const chooser = new ExportChooser({ dataSource: exportUtils.createDataSource(options) })
    const node = document.createElement('button')
    Object.assign(node, { type: 'button', className: 'kesto-btn', textContent: 'Export' })
    node.addEventListener('click', (event) => {
      event.preventDefault()
      event.stopPropagation()
      chooser.show(event.clientX, event.clientY)
    })
    show(caption, node)
    chooser.placeAt(node, 'after')
  }
  showButton('a set of features', { type: 'FeatureSet', filename: 'towns', data: new FeatureSet(towns) })
  const table = { fields: ['name', 'rivers'], datas: [{ name: 'Paris', rivers: 'Seine, Marne' }] }
  showButton('a table', { type: 'table', filename: 'towns', data: table })
  showButton('a layer that can’t be loaded', {
    type: 'table',
    filename: 'towns',
    url: citiesUrl.replace('0', '99'),
  })
  const progress = new ExportProgress({ fileName: 'Cities.csv', onCancel: () => progress.destroy() })
  show('in progress', progress, { width: 320 })
  progress.setTotal(135_233)
  progress.advance(40_000)
  open('135,000 records', () => {
    const fields = ['NAME', 'POPULATION'].map((name) => ({ name }))
    const layer = { declaredClass: 'corvane.layers.FeatureLayer', url: citiesUrl, fields }
    CSVUtils.exportCSVFromFeatureLayer('Cities', layer)
  })
}) satisfies Section
