import { createSRUtils } from './systemTables'
import type { NamedSystems } from './wkids'

interface Systems extends NamedSystems {
  /** The well-known text of each system. */
  details: string[]
}

/** Facts about coordinate systems, read from their well-known texts. */
const { readFact, ...srUtils } = createSRUtils<Systems>(import('./wkidDetails.json'), {
  unit: ({ details }, index) => unitIn(details[index]!),
  isProjected: ({ details }, index) => isProjected(details[index]!),
  geographicIndex: ({ details }, index) => details.indexOf(geographicPart(details[index]!)),
  base: ({ details }, index) => geographicPart(details[index]!),
})

export default {
  ...srUtils,
  getCSStr: (wkid: number): string | undefined => readFact(wkid, ({ details }, index) => details[index]),
}

function isProjected(text: string): boolean {
  return text.startsWith('PROJCS')
}

/** The last unit is the system's own. */
function unitIn(text: string): string {
  const start = text.lastIndexOf('UNIT') + 'UNIT["'.length
  return text.slice(start, text.indexOf(',', start) - 1)
}

function geographicPart(text: string): string {
  return isProjected(text) ? text.slice(text.indexOf('GEOGCS'), text.indexOf('PROJECTION') - 1) : text
}
