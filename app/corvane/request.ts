/** One request to a service: parameters, time-out, cancel, proxy rules, tokens. */
export interface RequestOptions<T = unknown> {
  url: string
  /** Parameters by name; those that are null or undefined are left out, records go as their JSON text. */
  content?: Record<string, unknown> | null
  /** Files and fields to post as they are. */
  form?: HTMLFormElement | FormData | null
  handleAs?: 'json' | 'text' | 'xml' | 'blob' | 'arraybuffer'
  /** Named by callers of script requests; every request is a plain one with CORS now. */
  callbackParamName?: string
  /** Milliseconds; without it `io.timeout` of the defaults. */
  timeout?: number
  method?: 'GET' | 'POST'
  usePost?: boolean
  useProxy?: boolean
  withCredentials?: boolean
  headers?: Record<string, string>
  signal?: AbortSignal
  load?: (answer: T) => void
  error?: (error: Error) => void
}

/** What a service said went wrong. */
export class ServiceError extends Error {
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

export interface CancellablePromise<T> extends Promise<T> {
  cancel(reason?: Error): void
}

export default function request<T = unknown>(options: RequestOptions<T>): CancellablePromise<T> {
  throw new Error('not yet ' + options.url)
}
