import type { SocketMethod } from '@common/wire/socket-method';
import { queueRules } from './queue-rules';
import type { FailureReason, RequestError } from './request-error';

export interface SocketRequest {
  method: string;
  /** The club it is for. */
  club: string;
  /** Its name: the answer carries it, and a server does nothing twice under the same one. */
  metadata: {
    uuid: string;
    /** For how long it was kept on the device, in milliseconds: others may have said something newer. */
    waited?: number;
  };
  queueData?: { noDuplicates: boolean };
  [field: string]: unknown;
}

/** A request on its way. Times are milliseconds since the epoch. */
export interface SocketQueueEntry {
  wsSendData: SocketRequest;
  time: number;
  /** When it was last sent; -1 while it waits. */
  running: number;
}

/** A request that outlives the app. Its `uuid` is that of the request. */
export interface PersistedRequest extends SocketQueueEntry {
  uuid: string;
  /** Whose request it is: on a shared device the next person must not send it. */
  userAccountId: number;
  /** How often it was sent. */
  runNumber: number;
}

/** Somebody who waits for an answer. */
export class Answer {
  resolve!: (data: unknown) => void;
  reject!: (error: RequestError) => void;
  readonly promise = new Promise<unknown>((resolve, reject) => Object.assign(this, { resolve, reject }));

  constructor(
    public club: string,
    /** The caller named the club, and takes its answer wherever the person is by then. */
    readonly clubNamed = false,
  ) {}

  /** True when it is of no use any more. */
  belongsTo(left: string): boolean {
    return !this.clubNamed && this.club === left;
  }
}

export interface QueuedRequest extends SocketQueueEntry {
  /** What it asks, to know one that asks the same. */
  question: string;
  answers: Answer[];
  /** It left by HTTP, so a broken connection doesn't concern it. */
  posted?: boolean;
  /** Who asked has gone to another club. */
  left?: boolean;
  /** It went unanswered before on a connection that lives. */
  askedAgain?: boolean;
}

/** Whoever does the same within this time is trying again. */
const TRIES = 600_000;

/** What is to be sent and what isn't answered yet, in the order in which it came. The clock is the caller's. */
export class RequestQueue {
  private requests: QueuedRequest[] = [];
  /** What was to be made and stayed unanswered, by what it says. It may be there all the same. */
  private readonly unsure = new Map<string, QueuedRequest>();

  constructor(private readonly failure: (reason: FailureReason) => RequestError) {}

  /** The name under which the person asks for the same already, or did so in vain: under that a server does it once. */
  nameOfLastTry(wsSendData: SocketRequest, now: number): string | undefined {
    if (!isMaking(wsSendData)) return undefined;

    const said = wish(wsSendData);
    const open = this.requests.find((other) => isMaking(other.wsSendData) && wish(other.wsSendData) === said);
    if (open) return open.wsSendData.metadata.uuid;

    const last = this.unsure.get(said);
    this.unsure.delete(said);
    return last && now - last.time < TRIES ? last.wsSendData.metadata.uuid : undefined;
  }

  get length(): number {
    return this.requests.length;
  }

  get inFlight(): QueuedRequest[] {
    return this.requests.filter(({ running }) => running !== -1);
  }

  add(wsSendData: SocketRequest, time: number): QueuedRequest {
    const request = { wsSendData, time, running: -1, question: question(wsSendData), answers: [] };
    this.requests.push(request);
    return request;
  }

  /** An open request whose answer will do for this one too. */
  twin(wsSendData: SocketRequest): QueuedRequest | undefined {
    const { method, club, queueData, metadata } = wsSendData;
    const asked = queueData?.noDuplicates && question(wsSendData);
    return this.requests.find(
      (open) =>
        open.question === asked ||
        open.wsSendData.metadata.uuid === metadata.uuid ||
        (open.wsSendData.method === method && open.wsSendData.club === club && isFullSync(open.wsSendData)),
    );
  }

  /** What may be sent now: of requests that are the same, one after the other. */
  due(): QueuedRequest[] {
    const open = new Set(this.inFlight.map(({ question }) => question));
    return this.requests.filter(({ running, question }) => {
      if (running !== -1 || open.has(question)) return false;
      open.add(question);
      return true;
    });
  }

  /** It was sent, and that was all. */
  done(request: QueuedRequest): void {
    this.remove(request);
    for (const answer of request.answers) {
      answer.resolve(undefined);
    }
  }

  fail(request: QueuedRequest, reason: FailureReason): void {
    this.remove(request);
    if (reason === 'late') {
      this.doubt(request);
    }
    for (const answer of request.answers) {
      answer.reject(this.failure(reason));
    }
  }

  /** One of those who wait has waited long enough. */
  expire(request: QueuedRequest, answer: Answer): void {
    const done = request.running !== -1 && queueRules.sentOnce.has(request.wsSendData.method);
    answer.reject(this.failure(done ? 'lost' : 'late'));
    request.answers = request.answers.filter((other) => other !== answer);
    if (request.answers.length) return;

    this.remove(request);
    this.doubt(request);
  }

  /** Finds whom an answer is for. Only one that names no request goes by the method. */
  answered(method: string, uuid?: string): QueuedRequest | undefined {
    const request = uuid
      ? this.requests.find(({ wsSendData }) => wsSendData.metadata.uuid === uuid)
      : this.inFlight.find(({ wsSendData }) => replyName(wsSendData.method) === method);
    if (request) {
      this.remove(request);
    }
    return request;
  }

  /** Whatever left on the broken connection waits for the next one, unless it may not be sent twice. */
  connectionLost(): void {
    for (const request of this.inFlight.filter(({ posted }) => !posted)) {
      request.askedAgain = false;
      this.sendAgain(request);
    }
  }

  /** Puts it back among those that wait, unless it may not be sent twice. */
  sendAgain(request: QueuedRequest): void {
    if (queueRules.sentOnce.has(request.wsSendData.method)) {
      this.fail(request, 'lost');
    } else {
      request.running = -1;
    }
  }

  /** What has gone unanswered for too long. A post has a limit of its own. */
  stale(now: number): QueuedRequest[] {
    const { inFlight } = this;
    const busy = inFlight.length > queueRules.crowd || this.requests.some(isHeavy);
    return inFlight.filter(
      ({ running, posted, wsSendData }) =>
        !posted && now - running > (busy ? queueRules.busyPatience : patience(wsSendData.method)),
    );
  }

  /** The server lives but didn't answer: ask it once more, then give up. */
  unanswered(request: QueuedRequest): void {
    if (!this.inFlight.includes(request)) return;
    if (request.askedAgain) return this.fail(request, 'late');
    request.askedAgain = true;
    this.sendAgain(request);
  }

  /** Nobody waits any longer for what was asked for a club that was left; it is still sent. */
  changeClub(left: string, club: string): void {
    for (const request of this.requests) {
      const { wsSendData, answers } = request;
      const late = answers.filter((answer) => answer.belongsTo(left));
      if (!late.length) continue;
      if (queueRules.followTheClub.has(wsSendData.method) && late.length === answers.length) {
        this.askFor(club, request);
      } else {
        for (const answer of late) {
          answer.reject(this.failure('club'));
        }
        request.answers = answers.filter((answer) => !late.includes(answer));
        request.left = true;
      }
    }
  }

  clear(): void {
    this.unsure.clear();
    for (const request of this.requests) {
      this.fail(request, 'signedOut');
    }
  }

  private doubt(request: QueuedRequest): void {
    if (isMaking(request.wsSendData)) {
      this.unsure.set(wish(request.wsSendData), request);
    }
  }

  private remove(request: QueuedRequest): void {
    this.requests = this.requests.filter((other) => other !== request);
  }

  private askFor(club: string, request: QueuedRequest): void {
    // Under its old name the server would repeat its old answer.
    request.wsSendData = { ...request.wsSendData, club, metadata: { uuid: crypto.randomUUID() } };
    request.question = question(request.wsSendData);
    request.answers.forEach((answer) => (answer.club = club));
    request.running = -1;
  }
}

/** The reply to "sendMessageMkII" is called as the push of a message. */
export function replyName(method: string): string {
  return `r_${method === 'sendMessageMkII' ? 'sendMessage' : method}`;
}

function question({ metadata, queueData, ...asked }: SocketRequest): string {
  void metadata;
  void queueData;
  return JSON.stringify(asked);
}

function isMaking(asked: SocketRequest): boolean {
  const id = queueRules.makes[asked.method as SocketMethod];
  if (id === '' || asked[queueRules.tells] === true) return true;
  return !!id && question(asked).includes(`"${id}":-1`);
}

/** Each try has a number of its own. */
function wish({ localId, series, sentLocal, ...asked }: SocketRequest): string {
  void localId;
  void series;
  void sentLocal;
  return question(asked as SocketRequest);
}

function isFullSync({ method, syncTimestamp }: SocketRequest): boolean {
  return queueRules.fullSyncs.has(method) && syncTimestamp === -1;
}

function isHeavy({ wsSendData }: QueuedRequest): boolean {
  return queueRules.heavy.has(wsSendData.method) || isFullSync(wsSendData);
}

/** How long the answer to a method may take before its request is due again. */
export function patience(method: string): number {
  const slow = queueRules.slow.has(method) || queueRules.sentOnce.has(method);
  return slow ? queueRules.slowPatience : queueRules.patience;
}
