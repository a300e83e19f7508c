import { forwardCancel } from '../../deferredUtils'
import { withParameters } from '../../io/parameters'
import request, { type CancellablePromise, ServiceError } from '../../request'
import { urlToObject } from '../../urlUtils'
import Task, { type Deferred, notify } from '../Task'
import ReviewerSession from './ReviewerSession'

interface SessionJSON {
  sessionId: number
  sessionName: string
  userName: string
  versionName: string
}

/** The fields that every report has, with their names in the dashboard of older services. */
const standardFields = [
  ...['BATCHJOBCHECKGROUP', 'CHECKTITLE', 'FEATUREOBJECTCLASS', 'LIFECYCLEPHASE', 'LIFECYCLESTATUS'],
  ...['SESSIONID', 'SEVERITY', 'SUBTYPE'],
]

type OverriddenMembers = '_url' | '_successHandler' | '_errorHandler'
/** These tasks have their own versions of the members that store the URL and report results. */
const Base = Task as unknown as new (url: string) => Omit<Task, OverriddenMembers>

/** The base class of all tasks for a map service's review extension. */
export default class _VQSBaseTask extends Base {
  override readonly declaredClass: string = 'corvane.tasks.vettra.VQSBaseTask'
  /** The URL without its query. */
  _url: string
  _queryParams: Record<string, string> | null
  /** The URL of the map service that has the extension. The extension is below it, at "/exts/" and its name. */
  _reviewerMapServerUrl: string | null

  constructor(url: string) {
    super(url)
    const { path, query } = urlToObject(url)
    this._url = path.replace(/\/$/, '')
    this._queryParams = query
    this._reviewerMapServerUrl = /^(.+)\/exts\//is.exec(this._url)?.[1] ?? null
    this._eventMap = {
      'get-lifecycle-status-strings-complete': true,
      'create-reviewer-session-complete': true,
      'get-reviewer-sessions-complete': true,
      'get-custom-field-names-complete': true,
    }
    this.registerConnectEvents()
  }

  onGetLifecycleStatusStringsComplete(_result: { lifecycleStatusStrings: string[] }): void {}
  onCreateReviewerSessionComplete(_result: { reviewerSession: ReviewerSession }): void {}
  onGetReviewerSessionsComplete(_result: { reviewerSessions: ReviewerSession[] }): void {}
  onGetCustomFieldNamesComplete(_result: { customFieldNames: string[] }): void {}

  /** The URL of the map service that shows the reports. Null if the task's URL isn't that of an extension. */
  getReviewerMapServerUrl(): string | null {
    return this._reviewerMapServerUrl && this._appendQueryParams(this._reviewerMapServerUrl)
  }

  /** The service's names for the statuses, by status code. */
  getLifecycleStatusStrings(): CancellablePromise<{ lifecycleStatusStrings: string[] }> {
    type StatusResponse = { lifecycleStatusString?: { descriptionCode: number; descriptionString: string }[] }
    const read = ({ lifecycleStatusString }: StatusResponse) => {
      const lifecycleStatusStrings: string[] = []
      for (const { descriptionCode, descriptionString } of required(lifecycleStatusString))
        lifecycleStatusStrings[descriptionCode] = descriptionString
      return { lifecycleStatusStrings }
    }
    return this.callExtension('getLifecycleStatusStrings', '/Utilities/getLifecycleStatusStrings', read)
  }

  createReviewerSession(
    sessionName: string,
    options: { toJsonSessionOptions(): string },
  ): CancellablePromise<{ reviewerSession: ReviewerSession }> {
    const read = ({ sessionAttributes }: { sessionAttributes?: SessionJSON }) => ({
      reviewerSession: toSession(required(sessionAttributes)),
    })
    const content = { sessionName, sessionProperties: options.toJsonSessionOptions() }
    return this.callExtension('createReviewerSession', '/Utilities/createReviewerSession', read, {
      content,
      usePost: true,
    })
  }

  getReviewerSessions(): CancellablePromise<{ reviewerSessions: ReviewerSession[] }> {
    const read = ({ sessionAttributes }: { sessionAttributes?: SessionJSON[] }) => ({
      reviewerSessions: required(sessionAttributes).map(toSession),
    })
    return this.callExtension('getReviewerSessions', '/Utilities/getReviewerSessions', read)
  }

  /** The fields by which reports can be counted, without those that every report has. */
  getCustomFieldNames(): CancellablePromise<{ customFieldNames: string[] }> {
    const read = ({ reviewerResultsBy }: { reviewerResultsBy?: { name: string }[] }) => ({
      customFieldNames: required(reviewerResultsBy)
        .map(({ name }) => name)
        .filter((name) => !standardFields.includes(name)),
    })
    return this.callExtension('getCustomFieldNames', '/Dashboard', read)
  }

  /** Adds the parameters of the extension's URL, such as a token, to another URL. */
  _appendQueryParams(url: string): string {
    return withParameters(url, this._queryParams ?? {})
  }

  /** Calls the hook, which fires its event, and then resolves the promise. */
  _successHandler(result: unknown, hookName: string, deferred: Deferred): void {
    notify(() => (this as unknown as Record<string, (result: unknown) => void>)[hookName]?.(result))
    deferred.resolve(result)
  }

  /** Reports a failure. Without an `error`, the service's response wasn't the expected one. */
  _errorHandler(error: Error | null | undefined, deferred: Deferred): void {
    const failure = error ?? createUnexpectedError()
    notify(() => this.onError(failure))
    deferred.reject(failure)
  }

  /** Sends a request to the extension. The operation's hook, "on...Complete", gets the same record as the caller. */
  protected callExtension<ResponseJSON, Result>(
    operation: string,
    path: string,
    read: (response: ResponseJSON) => Result,
    { content, usePost }: { content?: object; usePost?: boolean } = {},
  ): CancellablePromise<Result> {
    const hookName = `on${operation[0]!.toUpperCase()}${operation.slice(1)}Complete`
    const pending = request<ResponseJSON>({
      url: this._appendQueryParams(this._url + path),
      content: { f: 'json', ...content },
      callbackParamName: 'callback',
      usePost,
    })
    const result = new Promise<Result>((resolve, reject) => {
      const deferred = { resolve, reject } as Deferred
      pending
        .then((response) => this._successHandler(read(required(response)), hookName, deferred))
        // A `TypeError` means that the response doesn't have the expected form.
        .catch((error) => this._errorHandler(error instanceof TypeError ? null : error, deferred))
    })
    // A listener for "error" has handled the failure.
    if (this.hasListeners('error')) result.catch(() => undefined)
    return forwardCancel(pending, result)
  }
}

export function createUnexpectedError(): ServiceError {
  return new ServiceError('Unexpected response received from server', 500)
}

/** Throws an error if a required part of a response is missing. */
export function required<T>(value: T): NonNullable<T> {
  if (value == null) throw createUnexpectedError()
  return value
}

function toSession({ sessionId, sessionName, userName, versionName }: SessionJSON): ReviewerSession {
  return new ReviewerSession(sessionId, sessionName, userName, versionName)
}
