import type { SocketMethod } from '@common/wire/socket-method';
import { queueRules } from './queue-rules';
import type { FailureReason, RequestError } from './request-error';

export interface SocketRequest {
  method: string;
  /** The club for which the request is made. */
  club: string;
  /** Identifies the request. Its answer contains the same `uuid`, and the server does nothing twice for one `uuid`. */
  metadata: {
    uuid: string;
    /** How many milliseconds the request waited on the device. Somebody may have changed the record since. */
    waited?: number;
  };
  queueData?: { noDuplicates: boolean };
  [field: string]: unknown;
}

/** A request in the queue. Times are in milliseconds since 1970. */
export interface SocketQueueEntry {
  wsSendData: SocketRequest;
  time: number;
  /** When the request was last sent, or -1 while it waits. */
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

/** A caller that waits for an answer. */
export class PendingAnswer {
  resolve!: (data: unknown) => void;
  reject!: (error: RequestError) => void;
  readonly promise = new Promise<unknown>((resolve, reject) => Object.assign(this, { resolve, reject }));

  constructor(
    public club: string,
    /**
     * True if the caller has named the club. Then it gets the answer even after the person has changed to another one.
     */
    readonly hasNamedClub = false,
  ) {}

  /** Whether the caller doesn't need the answer any more after the person has left this club. */
  belongsTo(left: string): boolean {
    return !this.hasNamedClub && this.club === left;
  }
}

export interface QueuedRequest extends SocketQueueEntry {
  /** The content of the request as text, to recognise equal requests. */
  content: string;
  pendingAnswers: PendingAnswer[];
  /** True if the request was sent by HTTP, so that a broken websocket connection doesn't affect it. */
  isSentByHttp?: boolean;
  /** True if the person has changed to another club since. */
  isForPreviousClub?: boolean;
  /** True if the request has been sent again because the server didn't answer, although the connection works. */
  isRepeated?: boolean;
}

/** Within this many milliseconds, an equal request counts as another attempt. */
const REPEATED_TRY_WINDOW_MS = 600_000;

/** All requests that wait to be sent or answered, in their order. Callers pass the current time. */
export class RequestQueue {
  private requests: QueuedRequest[] = [];
  /**
   * Unanswered requests that create, email or delete something, by their content. The server may have done them all the
   * same.
   */
  private readonly possiblyDone = new Map<string, QueuedRequest>();

  constructor(private readonly createError: (reason: FailureReason) => RequestError) {}

  /**
   * Returns the `uuid` of an earlier attempt that is still running or was never answered. If the new attempt uses it,
   * too, the server does the work only once.
   */
  uuidOfLastTry(wsSendData: SocketRequest, now: number): string | undefined {
    if (!mustRunOnce(wsSendData)) return undefined;

    const said = contentWithoutLocalIds(wsSendData);
    const open = this.requests.find(
      (other) => mustRunOnce(other.wsSendData) && contentWithoutLocalIds(other.wsSendData) === said,
    );
    if (open) return open.wsSendData.metadata.uuid;

    const last = this.possiblyDone.get(said);
    this.possiblyDone.delete(said);
    return last && now - last.time < REPEATED_TRY_WINDOW_MS ? last.wsSendData.metadata.uuid : undefined;
  }

  get length(): number {
    return this.requests.length;
  }

  get inFlight(): QueuedRequest[] {
    return this.requests.filter(({ running }) => running !== -1);
  }

  add(wsSendData: SocketRequest, time: number): QueuedRequest {
    const request = { wsSendData, time, running: -1, content: contentOf(wsSendData), pendingAnswers: [] };
    this.requests.push(request);
    return request;
  }

  /** Finds an open request whose answer also serves this one. */
  findRequestToShare(wsSendData: SocketRequest): QueuedRequest | undefined {
    const { method, club, queueData, metadata } = wsSendData;
    const asked = queueData?.noDuplicates && contentOf(wsSendData);
    return this.requests.find(
      (open) =>
        open.content === asked ||
        open.wsSendData.metadata.uuid === metadata.uuid ||
        (open.wsSendData.method === method && open.wsSendData.club === club && isFullSync(open.wsSendData)),
    );
  }

  /** The requests that can be sent now. Equal requests are sent one after another. */
  getDueRequests(): QueuedRequest[] {
    const open = new Set(this.inFlight.map(({ content }) => content));
    return this.requests.filter(({ running, content }) => {
      if (running !== -1 || open.has(content)) return false;
      open.add(content);
      return true;
    });
  }

  /** Completes a request that gets no answer. */
  completeWithoutAnswer(request: QueuedRequest): void {
    this.remove(request);
    for (const answer of request.pendingAnswers) {
      answer.resolve(undefined);
    }
  }

  fail(request: QueuedRequest, reason: FailureReason): void {
    this.remove(request);
    if (reason === 'late') {
      this.rememberAsPossiblyDone(request);
    }
    for (const answer of request.pendingAnswers) {
      answer.reject(this.createError(reason));
    }
  }

  /** Called when the time limit of a caller has passed. */
  handleTimeLimit(request: QueuedRequest, answer: PendingAnswer): void {
    const done = request.running !== -1 && queueRules.sentOnce.has(request.wsSendData.method);
    answer.reject(this.createError(done ? 'lost' : 'late'));
    request.pendingAnswers = request.pendingAnswers.filter((other) => other !== answer);
    if (request.pendingAnswers.length) return;

    this.remove(request);
    this.rememberAsPossiblyDone(request);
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

  /**
   * Called when the connection is lost. Unanswered requests wait for the next one, except those that may not be sent
   * twice.
   */
  handleConnectionLoss(): void {
    for (const request of this.inFlight.filter(({ isSentByHttp }) => !isSentByHttp)) {
      request.isRepeated = false;
      this.waitToSendAgain(request);
    }
  }

  /** Lets a request wait to be sent again. If it may not be sent twice, it fails. */
  waitToSendAgain(request: QueuedRequest): void {
    if (queueRules.sentOnce.has(request.wsSendData.method)) {
      this.fail(request, 'lost');
    } else {
      request.running = -1;
    }
  }

  /** The requests that have been unanswered for too long. Those sent by HTTP have their own timeout. */
  getOverdueRequests(now: number): QueuedRequest[] {
    const { inFlight } = this;
    const busy = inFlight.length > queueRules.maxRequestsUnlessBusy || this.requests.some(isHeavy);
    return inFlight.filter(
      ({ running, isSentByHttp, wsSendData }) =>
        !isSentByHttp &&
        now - running > (busy ? queueRules.busyAnswerTimeoutMs : answerTimeoutOf(wsSendData.method)),
    );
  }

  /** Called when the server is there but hasn't answered. The request is sent once more, and fails the second time. */
  retryOnceOrFail(request: QueuedRequest): void {
    if (!this.inFlight.includes(request)) return;
    if (request.isRepeated) return this.fail(request, 'late');
    request.isRepeated = true;
    this.waitToSendAgain(request);
  }

  /**
   * Called when the club changes. Callers that wait for an answer about the previous club get an error, but their
   * requests are still sent.
   */
  changeClub(left: string, club: string): void {
    for (const request of this.requests) {
      const { wsSendData, pendingAnswers } = request;
      const late = pendingAnswers.filter((answer) => answer.belongsTo(left));
      if (!late.length) continue;
      if (queueRules.repeatedForNewClub.has(wsSendData.method) && late.length === pendingAnswers.length) {
        this.repeatForClub(club, request);
      } else {
        for (const answer of late) {
          answer.reject(this.createError('club'));
        }
        request.pendingAnswers = pendingAnswers.filter((answer) => !late.includes(answer));
        request.isForPreviousClub = true;
      }
    }
  }

  clear(): void {
    this.possiblyDone.clear();
    for (const request of this.requests) {
      this.fail(request, 'signedOut');
    }
  }

  private rememberAsPossiblyDone(request: QueuedRequest): void {
    if (mustRunOnce(request.wsSendData)) {
      this.possiblyDone.set(contentWithoutLocalIds(request.wsSendData), request);
    }
  }

  private remove(request: QueuedRequest): void {
    this.requests = this.requests.filter((other) => other !== request);
  }

  private repeatForClub(club: string, request: QueuedRequest): void {
    // With the same `uuid`, the server would repeat its previous answer.
    request.wsSendData = { ...request.wsSendData, club, metadata: { uuid: crypto.randomUUID() } };
    request.content = contentOf(request.wsSendData);
    request.pendingAnswers.forEach((answer) => (answer.club = club));
    request.running = -1;
  }
}

/** The method's name in its answer. The answer to "sendMessageMkII" has the same name as the push of a message. */
export function replyName(method: string): string {
  return `r_${method === 'sendMessageMkII' ? 'sendMessage' : method}`;
}

function contentOf({ metadata, queueData, ...asked }: SocketRequest): string {
  void metadata;
  void queueData;
  return JSON.stringify(asked);
}

function mustRunOnce(asked: SocketRequest): boolean {
  const id = queueRules.runOnce[asked.method as SocketMethod];
  if (id === '' || asked[queueRules.notifyField] === true) return true;
  return !!id && contentOf(asked).includes(`"${id}":-1`);
}

/** The content of a request, without the fields that differ between two attempts. */
function contentWithoutLocalIds({ localId, series, sentLocal, ...asked }: SocketRequest): string {
  void localId;
  void series;
  void sentLocal;
  return contentOf(asked as SocketRequest);
}

function isFullSync({ method, syncTimestamp }: SocketRequest): boolean {
  return queueRules.fullSyncs.has(method) && syncTimestamp === -1;
}

function isHeavy({ wsSendData }: QueuedRequest): boolean {
  return queueRules.heavy.has(wsSendData.method) || isFullSync(wsSendData);
}

/** How many milliseconds the server has to answer a method. */
export function answerTimeoutOf(method: string): number {
  const slow = queueRules.slow.has(method) || queueRules.sentOnce.has(method);
  return slow ? queueRules.slowAnswerTimeoutMs : queueRules.answerTimeoutMs;
}
