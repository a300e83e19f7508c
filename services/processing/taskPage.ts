import type { Page } from '../Endpoints'
import { addressOf, linkTo, pathTo } from '../pages/addresses'
import frame from '../pages/frame'
import html from '../pages/html'
import list from '../pages/list'
import type { describeTask } from './describe'

type Description = ReturnType<typeof describeTask>

const kinds: Record<string, string> = {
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
    const several = input.dataType.startsWith('GPMultiValue:')
    return html`<tr><td>${input.displayName}</td>
      <td>${kindOf(input.dataType)}${input.parameterType.endsWith('Required') && ', required'}</td>
      <td>${input.description}${choices && ` ${several ? 'Any' : 'One'} of: ${choices}.`}</td></tr>`
  })
  return frame(
    displayName,
    html`${pathTo(request)}
    <h1>${displayName}</h1>
    <p>${description}</p>
    <h2>Input</h2>
    <div class="table" tabindex="0" role="region" aria-label="Input"><table>
    <thead><tr><th>Name</th><th>Type</th><th>Description</th></tr></thead><tbody>${rows}</tbody></table></div>
    <h2>Output</h2>
    ${list(outputs.map(({ displayName, dataType }) => [displayName, kindOf(dataType)]))}
    <h2>About</h2>
    ${list([
      [
        'For developers',
        html`<a href="${linkTo(request, addressOf(request), { f: 'json' })}">Description as JSON</a>`,
      ],
    ])}`,
    'sheet',
  )
}
export default taskPage

function kindOf(dataType: string): string {
  const [, element] = /^GPMultiValue:(\w+)$/.exec(dataType) ?? []
  return element ? `${kinds[element]}, one or more` : kinds[dataType]
}
