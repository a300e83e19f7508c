const tests: Record<string, () => boolean> = {
  'corvane-touch': () => navigator.maxTouchPoints > 0,
  'corvane-pointer': () => 'PointerEvent' in window,
  /** Whether a finger is the device's main pointer. */
  'corvane-mobile': () => matchMedia('(pointer: coarse)').matches,
}

/** Whether the device has a feature. False for unknown features. */
export default function has(feature: string): boolean {
  return Object.hasOwn(tests, feature) && tests[feature]!()
}
