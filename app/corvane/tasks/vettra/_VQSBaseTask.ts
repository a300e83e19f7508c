import { withParameters } from '../../io/parameters'
import { type CancellablePromise, ServiceError } from '../../request'
import Task from '../Task'
import ReviewerSession from './ReviewerSession'

interface SessionJSON {
  sessionId: number
  sessionName: string
  userName: string
  versionName: string
}

/** The fields that every report has, as the dashboard of older services names them. */
const standardFields = [
  ...['BATCHJOBCHECKGROUP', 'CHECKTITLE', 'FEATUREOBJECTCLASS', 'LIFECYCLEPHASE', 'LIFECYCLESTATUS'],
  ...['SESSIONID', 'SEVERITY', 'SUBTYPE'],
]

/** What all tasks of a map service's review extension have in common. */
export default class _VQSBaseTask extends Task {
  override readonly declaredClass: string = 'corvane.tasks.vettra.VQSBaseTask'

  /** The extension lies below its map service, at "/exts/" and its name. */
  constructor(url: string) {
    super(url)
    this._url.path = this._url.path.replace(/\/$/, '')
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

  /** The map service that shows the reports; null for an address that is no extension's. */
  getReviewerMapServerUrl(): string | null {
    const service = /^(.+)\/exts\//is.exec(this._url.path)?.[1]
    return service ? this._appendQueryParams(service) : null
  }

  /** How the service calls each status, by its code. */
  getLifecycleStatusStrings(): CancellablePromise<{ lifecycleStatusStrings: string[] }> {
    type Answer = { lifecycleStatusString?: { descriptionCode: number; descriptionString: string }[] }
    const read = ({ lifecycleStatusString }: Answer) => {
      const lifecycleStatusStrings: string[] = []
      for (const { descriptionCode, descriptionString } of needed(lifecycleStatusString))
        lifecycleStatusStrings[descriptionCode] = descriptionString
      return { lifecycleStatusStrings }
    }
    return this.askExtension('getLifecycleStatusStrings', '/Utilities/getLifecycleStatusStrings', read)
  }

  createReviewerSession(
    sessionName: string,
    options: { toJsonSessionOptions(): string },
  ): CancellablePromise<{ reviewerSession: ReviewerSession }> {
    const read = ({ sessionAttributes }: { sessionAttributes?: SessionJSON }) => ({
      reviewerSession: sessionOf(needed(sessionAttributes)),
    })
    const content = { sessionName, sessionProperties: options.toJsonSessionOptions() }
    return this.askExtension('createReviewerSession', '/Utilities/createReviewerSession', read, {
      content,
      usePost: true,
    })
  }

  getReviewerSessions(): CancellablePromise<{ reviewerSessions: ReviewerSession[] }> {
    const read = ({ sessionAttributes }: { sessionAttributes?: SessionJSON[] }) => ({
      reviewerSessions: needed(sessionAttributes).map(sessionOf),
    })
    return this.askExtension('getReviewerSessions', '/Utilities/getReviewerSessions', read)
  }

  /** What reports can be counted by beyond the fields that they always have. */
  getCustomFieldNames(): CancellablePromise<{ customFieldNames: string[] }> {
    const read = ({ reviewerResultsBy }: { reviewerResultsBy?: { name: string }[] }) => ({
      customFieldNames: needed(reviewerResultsBy)
        .map(({ name }) => name)
        .filter((name) => !standardFields.includes(name)),
    })
    return this.askExtension('getCustomFieldNames', '/Dashboard', read)
  }

  /** An address with the parameters of the extension's own, such as a token. */
  _appendQueryParams(url: string): string {
    return withParameters(url, this._url.query ?? {})
  }

  /** Asks the extension; the hook "on...Complete" of the operation gets the same record as the caller. */
  protected askExtension<Answer, Result>(
    operation: string,
    path: string,
    read: (answer: Answer) => Result,
    { content, usePost }: { content?: object; usePost?: boolean } = {},
  ): CancellablePromise<Result> {
    const hook = `on${operation[0]!.toUpperCase()}${operation.slice(1)}Complete`
    const asked = this.send<Answer>(path, content, { usePost })
    return this.tell(asked, (answer): [Result] => [read(answer)], { hook })
  }
}

export function unexpected(): ServiceError {
  return new ServiceError('Unexpected response received from server', 500)
}

/** What an answer can't do without. */
export function needed<T>(value: T): NonNullable<T> {
  if (value == null) throw unexpected()
  return value
}

function sessionOf({ sessionId, sessionName, userName, versionName }: SessionJSON): ReviewerSession {
  return new ReviewerSession(sessionId, sessionName, userName, versionName)
}
