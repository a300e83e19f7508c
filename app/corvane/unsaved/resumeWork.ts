import type Handle from 'toolkit/Handle'
import { handles } from 'toolkit/Handle'
import kernel from '../kernel'
import type CorvaneMap from '../map'
import { restore } from './backUp'
import showWaitingWork from './showWaitingWork'
import { countWaiting, findStoredKinds, releaseOthersWork, workEvents } from './trackWork'

type Resumer = (map: CorvaneMap) => Promise<void>

const loadEditResumer = () => import('../controls/editing/saving/resumeEdits')

/** The modules that resume work, by its kind. */
const resumers: Record<string, () => Promise<{ default: Resumer }>> = {
  edit: loadEditResumer,
  file: loadEditResumer,
  report: () => import('../tasks/vettra/resumeReports'),
}

/** Milliseconds for a portal to recognize its user, before a notice says that work is waiting. */
const noticeDelay = 3000

/**
 * Resumes work that earlier pages of this application couldn't save, even if its user signs in later. Until then, a
 * notice on the map says that it is waiting.
 */
export default function resumeWork(map: CorvaneMap): void {
  let notice: Handle | undefined
  let lastRun = 0
  const restored = restore()
  const resumeAll = async (isStart = false) => {
    const run = ++lastRun
    await restored
    const kinds = [...findStoredKinds()]
    for (const load of new Set(kinds.flatMap((kind) => resumers[kind] ?? []))) {
      const { default: resume } = await load()
      await resume(map)
    }
    const waiting = kinds.length ? await countWaiting() : new Map<string, number>()
    if (isStart && waiting.size) await new Promise((resolve) => setTimeout(resolve, noticeDelay))
    if (run !== lastRun || map.destroyed) return
    notice?.remove()
    notice = showWaitingWork(map, waiting)
  }
  const handleUserChange = () => {
    releaseOthersWork()
    void resumeAll()
  }
  void resumeAll(true)
  const handle = handles(
    kernel.id.on('credential-create', handleUserChange),
    kernel.id.on('credentials-destroy', handleUserChange),
    workEvents.on('change', () => void resumeAll()),
    // Layers of slow services are added late.
    map.on('layer-add', ({ layer }) => layer.isGraphicsLayer && layer.url && void resumeAll()),
  )
  map.on('unload', () => handle.remove())
}
