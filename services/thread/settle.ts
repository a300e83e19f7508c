import ServiceFault from '../ServiceFault'

/** A result or an error to send to another thread, where a `ServiceFault` would lose its class. */
export type Outcome =
  { result: unknown } | { fault: Pick<ServiceFault, 'code' | 'message' | 'details'> } | { error: Error }

export default async function settle(run: () => unknown): Promise<Outcome> {
  try {
    return { result: await run() }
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

export function faultFrom(outcome: Exclude<Outcome, { result: unknown }>): Error {
  if ('error' in outcome) return outcome.error
  const { code, message, details } = outcome.fault
  return new ServiceFault(code, message, details)
}
