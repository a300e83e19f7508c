/** Reaches the browser's other pages of this address; null where it keeps nothing, and has them not talk either. */
export default function openChannel(name: string): BroadcastChannel | null {
  try {
    return new BroadcastChannel(name)
  } catch {
    return null
  }
}
