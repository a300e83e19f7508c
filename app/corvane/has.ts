const tests: Record<string, () => boolean> = {
  'corvane-touch': () => navigator.maxTouchPoints > 0,
  'corvane-pointer': () => 'PointerEvent' in window,
  /** A device without anything finer than a finger. */
  'corvane-mobile': () => matchMedia('(pointer: coarse)').matches,
}

/** Whether the device has a feature; one that nobody knows it hasn't. */
export default function has(feature: string): boolean {
  return Object.hasOwn(tests, feature) && tests[feature]!()
}
