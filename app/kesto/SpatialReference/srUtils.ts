import { createSRUtils } from './systemTables'
import type { NamedSystems } from './wkids'

interface Systems extends NamedSystems {
  units: string[]
  projSR: boolean[]
  /** For a projected system, the ID of its geographic system. */
  spheroids: (number | null)[]
}

const geographicIndex = ({ wkids, spheroids }: Systems, index: number) =>
  wkids.indexOf(spheroids[index] ?? -1)

/** Facts about coordinate systems, from a table that lists them. */
const { readFact: _, ...srUtils } = createSRUtils<Systems>(import('./cs.json'), {
  unit: ({ units }, index) => units[index]!,
  isProjected: ({ projSR }, index) => projSR[index]!,
  geographicIndex,
  base: (systems, index) => systems.labels[systems.projSR[index] ? geographicIndex(systems, index) : index],
})

export default srUtils
