import ServiceFault from '../ServiceFault'

/** A result or an error to send to another thread, where a `ServiceFault` would lose its class. */
export type Told =
  { result: unknown } | { fault: Pick<ServiceFault, 'code' | 'message' | 'details'> } | { error: Error }

export default async function tell(work: () => unknown): Promise<Told> {
  try {
    return { result: await work() }
  } catch (error) {
    if (error instanceof ServiceFault) {
      const { code, message, details } = error
      return { fault: { code, message, details } }
    }
    // A DOMException can't be sent.
    const isPlain = error instanceof Error && !(error instanceof DOMException)
    return { error: isPlain ? error : new RangeError(String(error)) }
  }
}

export function faultFrom(told: Exclude<Told, { result: unknown }>): Error {
  if ('error' in told) return told.error
  const { code, message, details } = told.fault
  return new ServiceFault(code, message, details)
}
