/** What a service said went wrong. */
export default class ServiceError extends Error {
  override name = 'ServiceError'

  constructor(
    message: string,
    public code?: number | string,
    public details: string[] = [],
    /** The status of the answer itself. */
    public httpCode?: number,
  ) {
    super(message)
  }
}

/** The failure that an answer holds, whatever its status says; none in a good one. */
export function errorIn(answer: unknown, httpCode?: number): ServiceError | null {
  if (typeof answer !== 'object' || answer === null) return null
  const { error, error_description, status, messages, code } = answer as Record<string, unknown>
  if (status === 'error' && Array.isArray(messages))
    return new ServiceError(String(messages[0] ?? unnamed), code as number, messages.map(String), httpCode)
  if (!error) return null
  if (typeof error !== 'object')
    return new ServiceError(String(error_description ?? error), String(error), [], httpCode)
  const record = error as { code?: number; message?: string; details?: unknown }
  const details = record.details == null ? [] : [record.details].flat().map(String)
  return new ServiceError(record.message || details[0] || unnamed, record.code, details, httpCode)
}

const unnamed = 'The service could not complete the request.'

/** With what a service adds to its general words, which often is the cause. */
export function reasonOf(error: Error): string {
  const { message } = error
  const details = error instanceof ServiceError && error.code !== undefined ? error.details : []
  return [message, ...details.filter((detail) => !message.includes(detail))].join(' ')
}

/** The services' codes for a token that doesn't hold any more and for one that is missing. */
export function needsToken(error: unknown): boolean {
  return error instanceof ServiceError && (error.code === 498 || error.code === 499)
}

/**
 * Null where a service says that it can't do what it was asked, or passes it over; whatever else went wrong may go well
 * another time. Some fail at what they can't do: they do so each time.
 */
export async function ifAble<Answer>(ask: () => Promise<Answer>, hasFailed = false): Promise<Answer | null> {
  try {
    return await ask()
  } catch (error) {
    if (!(error instanceof ServiceError)) throw error
    // Without a status the answer was sound, but had something else in it.
    const status = Number(error.code ?? error.httpCode ?? 400)
    if (status === 500 && !hasFailed) return ifAble(ask, true)
    if ([400, 500, 501].includes(status)) return null
    throw error
  }
}
