/**
 * A channel to the site's other pages in this browser. Null if the browser blocks storage, and channels along with it.
 */
export default function openChannel(name: string): BroadcastChannel | null {
  try {
    return new BroadcastChannel(name)
  } catch {
    return null
  }
}
