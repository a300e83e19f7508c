import type { Page } from '../Endpoints'
import frame from '../pages/frame'
import html from '../pages/html'
import list from '../pages/list'
import { breadcrumbs, linkTo, urlOf } from '../pages/urls'
import type { describeTask } from './describe'

type Description = ReturnType<typeof describeTask>

const typeLabels: Record<string, string> = {
  GPString: 'Text',
  GPBoolean: 'Yes or no',
  GPDouble: 'Number',
  GPLong: 'Whole number',
  GPDate: 'Date and time',
  GPLinearUnit: 'Distance with unit',
  GPDataFile: 'File',
  GPRasterDataLayer: 'Raster (GeoTIFF)',
  GPFeatureRecordSetLayer: 'Features on the map',
  GPRecordSet: 'Table',
}

/** The help page of a task: what it does, what it needs, and what it returns. */
const taskPage: Page = ({ displayName, description, parameters }: Description, request) => {
  const inputs = parameters.filter(({ direction }) => direction.endsWith('Input'))
  const outputs = parameters.filter(({ direction }) => direction.endsWith('Output'))
  const rows = inputs.map((input) => {
    const choices = 'choiceList' in input && input.choiceList?.join(', ')
    const isMultiple = input.dataType.startsWith('GPMultiValue:')
    return html`<tr><td>${input.displayName}</td>
      <td>${typeLabelOf(input.dataType)}${input.parameterType.endsWith('Required') && ', required'}</td>
      <td>${input.description}${choices && ` ${isMultiple ? 'Any' : 'One'} of: ${choices}.`}</td></tr>`
  })
  return frame(
    displayName,
    html`${breadcrumbs(request)}
    <h1>${displayName}</h1>
    <p>${description}</p>
    <h2>Input</h2>
    <div class="table" tabindex="0" role="region" aria-label="Input"><table>
    <thead><tr><th>Name</th><th>Type</th><th>Description</th></tr></thead><tbody>${rows}</tbody></table></div>
    <h2>Output</h2>
    ${list(outputs.map(({ displayName, dataType }) => [displayName, typeLabelOf(dataType)]))}
    <h2>About</h2>
    ${list([
      [
        'For developers',
        html`<a href="${linkTo(request, urlOf(request), { f: 'json' })}">Description as JSON</a>`,
      ],
    ])}`,
    'sheet',
  )
}
export default taskPage

function typeLabelOf(dataType: string): string {
  const [, element] = /^GPMultiValue:(\w+)$/.exec(dataType) ?? []
  return element ? `${typeLabels[element]}, one or more` : typeLabels[dataType]
}
