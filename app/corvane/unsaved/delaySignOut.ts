import kernel from '../kernel'

/** Delays signing out until the work has ended, so that it arrives under the name of the user who sent it. */
export default function delaySignOut<T>(work: Promise<T>): Promise<T> {
  const handle = kernel.id.on('signing-out', ({ pendingWork }) => void pendingWork.push(work))
  const end = () => handle.remove()
  work.then(end, end)
  return work
}
