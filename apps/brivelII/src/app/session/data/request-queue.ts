import type { SocketMethod } from '@common/wire/socket-method';
import { ALWAYS, queueRules } from './queue-rules';
import type { FailureReason, RequestError } from './request-error';

export interface SocketRequest {
  method: string;
  /** The club for which the request is made. */
  club: string;
  metadata: {
    /**
     * The id of the request. The answer has the same id. If the server gets an id twice, it does the work only once.
     */
    uuid: string;
    /** How many milliseconds the request waited on the device. Somebody may have changed the record since. */
    waited?: number;
  };
  queueData?: { noDuplicates: boolean };
  [field: string]: unknown;
}

/** The value of `running` while a request waits to be sent. */
export const NOT_SENT = -1;

/** A request in the queue. Times are in milliseconds since 1970. */
export interface SocketQueueEntry {
  wsSendData: SocketRequest;
  time: number;
  /** The time at which the request was last sent, or `NOT_SENT`. */
  running: number;
}

/** A request that is stored on the device. Its `uuid` is the one in its metadata. */
export interface PersistedRequest extends SocketQueueEntry {
  uuid: string;
  /** The person who made the request. On a shared device, it must not be sent in the name of the next person. */
  userAccountId: number;
  /** How often the request has been sent. */
  runNumber: number;
}

/** A caller that waits for the answer to a request. */
export class PendingAnswer {
  resolve!: (data: unknown) => void;
  reject!: (error: RequestError) => void;
  readonly promise = new Promise<unknown>((resolve, reject) => Object.assign(this, { resolve, reject }));

  constructor(
    /** The club for which the request was made. */
    public club: string,
    /**
     * True if the caller has named the club. Then it gets the answer even after the person has changed to another one.
     */
    readonly survivesClubChange = false,
  ) {}

  /** Whether the caller gets an error instead of the answer when the person leaves this club. */
  isCancelledWhenLeaving(club: string): boolean {
    return !this.survivesClubChange && this.club === club;
  }
}

export interface QueuedRequest extends SocketQueueEntry {
  /** The request as text, without its id, to recognise equal requests. */
  content: string;
  pendingAnswers: PendingAnswer[];
  /** True if the request was sent by HTTP. Then a broken websocket doesn't affect it. */
  isSentByHttp?: boolean;
  /** True if the person has changed to another club since they made the request. */
  isForPreviousClub?: boolean;
  /** True if the request has been sent again because the server didn't answer, although the connection works. */
  isRepeated?: boolean;
}

/** If a person makes an equal request within this time, it counts as another try of the first one. */
const REPEATED_TRY_WINDOW_MS = 600_000;

/** All requests that wait to be sent or answered, in their order. Callers pass the current time. */
export class RequestQueue {
  private requests: QueuedRequest[] = [];
  /**
   * Requests that create, email or delete something and weren't answered, by their content. The server may have carried
   * them out.
   */
  private readonly possiblyCompletedRequests = new Map<string, QueuedRequest>();

  constructor(private readonly createError: (reason: FailureReason) => RequestError) {}

  /**
   * If the person has already tried the same thing, this returns the `uuid` of the earlier request. The new request
   * uses the same one, so that the server does the work only once.
   */
  takeUuidOfLastTry(request: SocketRequest, now: number): string | undefined {
    if (!mustRunOnce(request)) return undefined;

    const content = contentWithoutLocalIds(request);
    const runningTry = this.requests.find(
      ({ wsSendData }) => mustRunOnce(wsSendData) && contentWithoutLocalIds(wsSendData) === content,
    );
    if (runningTry) return runningTry.wsSendData.metadata.uuid;

    const unansweredTry = this.possiblyCompletedRequests.get(content);
    this.possiblyCompletedRequests.delete(content);
    const isRecent = !!unansweredTry && now - unansweredTry.time < REPEATED_TRY_WINDOW_MS;
    return isRecent ? unansweredTry.wsSendData.metadata.uuid : undefined;
  }

  get length(): number {
    return this.requests.length;
  }

  /** The requests that were sent and haven't been answered yet. */
  get inFlight(): QueuedRequest[] {
    return this.requests.filter(({ running }) => running !== NOT_SENT);
  }

  add(wsSendData: SocketRequest, time: number): QueuedRequest {
    const request: QueuedRequest = {
      wsSendData,
      time,
      running: NOT_SENT,
      content: contentOf(wsSendData),
      pendingAnswers: [],
    };
    this.requests.push(request);
    return request;
  }

  /** Finds an open request whose answer can also be used for this one. */
  findRequestToShare(request: SocketRequest): QueuedRequest | undefined {
    const { method, club, queueData, metadata } = request;
    const content = queueData?.noDuplicates ? contentOf(request) : undefined;
    return this.requests.find((openRequest) => {
      const { wsSendData } = openRequest;
      const isSameRequest = openRequest.content === content || wsSendData.metadata.uuid === metadata.uuid;
      const loadsEverything =
        wsSendData.method === method && wsSendData.club === club && isFullSync(wsSendData);
      return isSameRequest || loadsEverything;
    });
  }

  /**
   * The requests that can be sent now. If requests are equal, only the first is sent, and the next after its answer.
   */
  getDueRequests(): QueuedRequest[] {
    const sentContents = new Set(this.inFlight.map(({ content }) => content));
    const dueRequests: QueuedRequest[] = [];
    for (const request of this.requests) {
      const canBeSent = request.running === NOT_SENT && !sentContents.has(request.content);
      if (canBeSent) {
        sentContents.add(request.content);
        dueRequests.push(request);
      }
    }
    return dueRequests;
  }

  /** Removes a request that the server never answers. */
  completeWithoutAnswer(request: QueuedRequest): void {
    this.remove(request);
    for (const answer of request.pendingAnswers) {
      answer.resolve(undefined);
    }
  }

  fail(request: QueuedRequest, reason: FailureReason): void {
    this.remove(request);
    if (reason === 'late') {
      this.rememberAsPossiblyCompleted(request);
    }
    for (const answer of request.pendingAnswers) {
      answer.reject(this.createError(reason));
    }
  }

  /**
   * Called when the time limit of a caller has passed. If no other caller waits for the answer, the request is removed.
   */
  handleTimeLimit(request: QueuedRequest, lateAnswer: PendingAnswer): void {
    const isSent = request.running !== NOT_SENT;
    const mayHaveMovedMoney = isSent && queueRules.sentOnce.has(request.wsSendData.method);
    lateAnswer.reject(this.createError(mayHaveMovedMoney ? 'lost' : 'late'));
    request.pendingAnswers = request.pendingAnswers.filter((answer) => answer !== lateAnswer);
    if (!request.pendingAnswers.length) {
      this.remove(request);
      this.rememberAsPossiblyCompleted(request);
    }
  }

  /** Finds the request to which an answer belongs, and removes it. If the answer has no `uuid`, its method decides. */
  takeAnsweredRequest(method: string, uuid?: string): QueuedRequest | undefined {
    const request = uuid
      ? this.requests.find(({ wsSendData }) => wsSendData.metadata.uuid === uuid)
      : this.inFlight.find(({ wsSendData }) => replyName(wsSendData.method) === method);
    if (request) {
      this.remove(request);
    }
    return request;
  }

  /** Lets all unanswered requests wait for the next connection. Those that may not be sent twice fail. */
  handleConnectionLoss(): void {
    const lostRequests = this.inFlight.filter(({ isSentByHttp }) => !isSentByHttp);
    for (const request of lostRequests) {
      request.isRepeated = false;
      this.sendAgainLaterOrFail(request);
    }
  }

  /** Lets a request wait to be sent again. If it may not be sent twice, it fails. */
  sendAgainLaterOrFail(request: QueuedRequest): void {
    if (queueRules.sentOnce.has(request.wsSendData.method)) {
      this.fail(request, 'lost');
    } else {
      request.running = NOT_SENT;
    }
  }

  /** The requests that the server should have answered by now. Those sent by HTTP have their own timeout. */
  getOverdueRequests(now: number): QueuedRequest[] {
    const { inFlight } = this;
    const isServerBusy = inFlight.length > queueRules.maxRequestsUnlessBusy || this.requests.some(isHeavy);
    return inFlight.filter(({ running, isSentByHttp, wsSendData }) => {
      const timeout = isServerBusy ? queueRules.busyAnswerTimeoutMs : answerTimeoutOf(wsSendData.method);
      return !isSentByHttp && now - running > timeout;
    });
  }

  /**
   * Called when the connection works, but the server hasn't answered a request. It is sent once more. After the second
   * time, it fails.
   */
  retryOnceOrFail(request: QueuedRequest): void {
    if (!this.inFlight.includes(request)) return;

    if (request.isRepeated) {
      this.fail(request, 'late');
    } else {
      request.isRepeated = true;
      this.sendAgainLaterOrFail(request);
    }
  }

  /**
   * Called when the club changes. Callers that wait for an answer about the previous club get an error, but their
   * requests are still sent.
   */
  handleClubChange(previousClub: string, newClub: string): void {
    for (const request of this.requests) {
      const { wsSendData, pendingAnswers } = request;
      const outdatedAnswers = pendingAnswers.filter((answer) => answer.isCancelledWhenLeaving(previousClub));
      if (!outdatedAnswers.length) continue;

      const areAllOutdated = outdatedAnswers.length === pendingAnswers.length;
      if (areAllOutdated && queueRules.repeatedForNewClub.has(wsSendData.method)) {
        this.repeatForClub(newClub, request);
      } else {
        this.rejectOutdatedAnswers(request, outdatedAnswers);
      }
    }
  }

  private rejectOutdatedAnswers(request: QueuedRequest, outdatedAnswers: PendingAnswer[]): void {
    for (const answer of outdatedAnswers) {
      answer.reject(this.createError('club'));
    }
    request.pendingAnswers = request.pendingAnswers.filter((answer) => !outdatedAnswers.includes(answer));
    request.isForPreviousClub = true;
  }

  clear(): void {
    this.possiblyCompletedRequests.clear();
    for (const request of this.requests) {
      this.fail(request, 'signedOut');
    }
  }

  private rememberAsPossiblyCompleted(request: QueuedRequest): void {
    if (mustRunOnce(request.wsSendData)) {
      this.possiblyCompletedRequests.set(contentWithoutLocalIds(request.wsSendData), request);
    }
  }

  private remove(request: QueuedRequest): void {
    this.requests = this.requests.filter((other) => other !== request);
  }

  private repeatForClub(club: string, request: QueuedRequest): void {
    // With the same `uuid`, the server would repeat its previous answer.
    const metadata = { uuid: crypto.randomUUID() };
    request.wsSendData = { ...request.wsSendData, club, metadata };
    request.content = contentOf(request.wsSendData);
    request.running = NOT_SENT;
    for (const answer of request.pendingAnswers) {
      answer.club = club;
    }
  }
}

/**
 * Returns the name of the answer to a method: "r_" and the method. Only the answer to "sendMessageMkII" is called
 * "r_sendMessage".
 */
export function replyName(method: string): string {
  return `r_${method === 'sendMessageMkII' ? 'sendMessage' : method}`;
}

/** The request as text, without its id, so that equal requests have the same text. */
function contentOf(request: SocketRequest): string {
  // JSON leaves out fields that are undefined.
  return JSON.stringify({ ...request, metadata: undefined, queueData: undefined });
}

/**
 * Whether a request creates, emails or deletes something. The server must not do this twice if the person tries again.
 */
function mustRunOnce(request: SocketRequest): boolean {
  const notifiesPeople = request[queueRules.notifyField] === true;
  const idField = queueRules.runOnce[request.method as SocketMethod];
  const isAlwaysRunOnce = idField === ALWAYS;
  if (notifiesPeople || isAlwaysRunOnce) return true;
  if (!idField) return false;

  const createsRecord = contentOf(request).includes(`"${idField}":-1`);
  return createsRecord;
}

/** The request as text, without the ids and times that the app creates anew for each try. */
function contentWithoutLocalIds(request: SocketRequest): string {
  return contentOf({ ...request, localId: undefined, series: undefined, sentLocal: undefined });
}

/** Whether a request loads everything, and not only the changes since the last sync. */
function isFullSync({ method, syncTimestamp }: SocketRequest): boolean {
  return queueRules.fullSyncs.has(method) && syncTimestamp === -1;
}

/** Whether a request takes the server so long that it answers other requests late, too. */
function isHeavy({ wsSendData }: QueuedRequest): boolean {
  return queueRules.heavy.has(wsSendData.method) || isFullSync(wsSendData);
}

/** How many milliseconds the server has to answer a request with this method. */
export function answerTimeoutOf(method: string): number {
  const isSlow = queueRules.slow.has(method) || queueRules.sentOnce.has(method);
  return isSlow ? queueRules.slowAnswerTimeoutMs : queueRules.answerTimeoutMs;
}
