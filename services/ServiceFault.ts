/** An error that a service returns as an `error` record, with status 200. */
export default class ServiceFault extends Error {
  constructor(
    public code: number,
    message: string,
    public details: string[] = [],
  ) {
    super(message)
  }

  toJSON() {
    return { error: { code: this.code, message: this.message, details: this.details } }
  }
}

/** For requests that would keep others waiting too long. */
export function timeoutFault(): ServiceFault {
  return new ServiceFault(503, 'This request takes too long. Try again with less data.')
}
