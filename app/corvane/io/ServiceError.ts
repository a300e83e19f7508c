/** An error that a service has reported. */
export default class ServiceError extends Error {
  override name = 'ServiceError'

  constructor(
    message: string,
    public code?: number | string,
    public details: string[] = [],
    /** The HTTP status of the response. */
    public httpCode?: number,
  ) {
    super(message)
  }
}

/** The error in a response, whatever its HTTP status. Null if there is none. */
export function findError(response: unknown, httpCode?: number): ServiceError | null {
  if (typeof response !== 'object' || response === null) return null
  const { error, error_description, status, messages, code } = response as Record<string, unknown>
  if (status === 'error' && Array.isArray(messages))
    return new ServiceError(
      String(messages[0] ?? defaultMessage),
      code as number,
      messages.map(String),
      httpCode,
    )
  if (!error) return null
  if (typeof error !== 'object')
    return new ServiceError(String(error_description ?? error), String(error), [], httpCode)
  const record = error as { code?: number; message?: string; details?: unknown }
  const details = record.details == null ? [] : [record.details].flat().map(String)
  return new ServiceError(record.message || details[0] || defaultMessage, record.code, details, httpCode)
}

const defaultMessage = 'The service could not complete the request.'

/** The error's message with its details, which often contain the cause. */
export function describeError(error: Error): string {
  const { message } = error
  const details = error instanceof ServiceError && error.code !== undefined ? error.details : []
  return [message, ...details.filter((detail) => !message.includes(detail))].join(' ')
}

/** Whether a service has rejected a request because its token is missing or no longer valid. */
export function needsToken(error: unknown): boolean {
  return error instanceof ServiceError && (error.code === 498 || error.code === 499)
}

/**
 * Returns null if the service doesn't support the request, or ignores it. Other errors are thrown, because they may be
 * temporary. Status 500 can mean either, so the request is repeated once: if it fails again, it isn't supported.
 */
export async function nullIfUnsupported<Result>(
  sendRequest: () => Promise<Result>,
  isRetry = false,
): Promise<Result | null> {
  try {
    return await sendRequest()
  } catch (error) {
    if (!(error instanceof ServiceError)) throw error
    // Without a status, the response was valid, but contained something else.
    const status = Number(error.code ?? error.httpCode ?? 400)
    if (status === 500 && !isRetry) return nullIfUnsupported(sendRequest, true)
    if ([400, 500, 501].includes(status)) return null
    throw error
  }
}
