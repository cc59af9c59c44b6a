import { wait } from '@common/wait';
import { SIGNED_OUT_MESSAGE } from '@common/wire/connection';
import type { Envelope, Frame } from '@common/wire/wire';
import { areas } from './areas';
import { runInBackground } from './background';
import { audienceOf, Refusal, refuseUnless, Session } from './handlers';
import { doesPassAllow } from './passes';
import { checkedForm, checkedRequest } from './shapes';
import type { World } from './world';

/** A request as the server received it, without the sender’s credential. */
export interface ReceivedRequest {
  method: string;
  club: string;
  userAccountId: number;
  fields: Record<string, unknown>;
}

/** The person who has signed in on a connection, and the credential that proved it. */
export interface SignedInUser {
  userId: number;
  credential?: string;
}

/** What a test does to the next answer of a method. */
export interface Trouble {
  /** Milliseconds to wait before the request is handled. */
  delay?: number;
  /** Refuses the request with this message. */
  refuse?: string;
  /** Handles the request, but never sends the answer. */
  drop?: boolean;
}

type Handler = (request: never, session: Session) => unknown;

/** Methods whose reply has another name than the request. */
const replyNames = new Map([['sendMessageMkII', 'sendMessage']]);

/** Fields that the app sends with every request. They aren’t part of what a method is asked. */
const ENVELOPE_FIELDS = new Set([
  'method',
  'club',
  'metadata',
  'userHash',
  'appId',
  'realDiskFree',
  'memoryUsed',
  'mkII',
  'isPlatform',
  'queueData',
  'activeWidget',
  'apiKey',
  'origin',
  'wak',
  'appVersion',
  'deviceUUID',
]);

function createReplyFrame({ method, club, metadata }: Envelope, answer: Partial<Frame>): string {
  const frame = { method: `r_${replyNames.get(method) ?? method}`, club: club ?? '', metadata };
  return JSON.stringify({ ...frame, ...answer });
}

function createErrorReply(error: unknown, method: string): Partial<Frame> {
  if (error instanceof Refusal) {
    return { responseType: 'error', responseMessage: error.message, responseData: error.data };
  }
  console.error(error);
  return { responseType: 'error', responseMessage: `Something went wrong on the server: ${method}` };
}

/** Answers requests that arrive by websocket or by HTTP. */
export class RequestDispatcher {
  readonly received: ReceivedRequest[] = [];
  private readonly handlers = new Map<string, Handler>();
  private readonly storedAnswers = new Map<string, Promise<string>>();
  /** The lengths of the stored answers of each person, the oldest first. */
  private readonly storedLengths = new Map<number, { length: number; lengths: Map<string, number> }>();
  private totalStoredLength = 0;
  private readonly troubles = new Map<string, Trouble[]>();

  constructor(
    private readonly world: World,
    /** How many characters of answers are stored, in case the app sends a request again. */
    private readonly maxStoredLength = 50_000_000,
  ) {
    for (const area of areas) {
      for (const [method, handler] of Object.entries(area.default(world))) {
        if (this.handlers.has(method)) throw new Error(`Two areas answer ${method}`);
        this.handlers.set(method, handler);
      }
    }
  }

  trouble(method: string, trouble: Trouble): void {
    this.troubles.set(method, [...(this.troubles.get(method) ?? []), trouble]);
  }

  /** Returns the person’s id if the hash is their credential, otherwise 0. */
  verifiedUserId(userAccountId: unknown, userHash: unknown): number {
    const id = Number(userAccountId);
    return id && this.world.ownerOf(String(userHash)) === id ? id : 0;
  }

  /**
   * Returns the answer as JSON, or undefined if a test drops it. It never throws. The `origin` gets no push about what
   * the request changes.
   */
  async answer(
    request: Record<string, unknown>,
    connection?: SignedInUser,
    origin: SignedInUser | undefined = connection,
  ): Promise<string | undefined> {
    let envelope: Envelope;
    try {
      envelope = checkedForm('envelope', request);
    } catch (error) {
      // The app never sends such a request, so nobody waits for this answer.
      return createReplyFrame({ method: '' }, createErrorReply(error, 'a request'));
    }
    try {
      return await this.answerTo(envelope, request, connection, origin);
    } catch (error) {
      return createReplyFrame(envelope, createErrorReply(error, envelope.method));
    }
  }

  private async answerTo(
    envelope: Envelope,
    asked: Record<string, unknown>,
    connection: SignedInUser | undefined,
    origin: SignedInUser | undefined,
  ): Promise<string | undefined> {
    const { method, metadata, userHash, apiKey } = envelope;
    const { uuid, waited } = metadata ?? {};
    const club = envelope.club ?? '';
    const shown = userHash || apiKey || '';
    const pass = this.world.passFor(shown);
    const credential = pass ? shown : userHash || connection?.credential || '';
    // The request may name another person in `userAccountId`, so only the credential says who sends it.
    const userId =
      pass?.userAccountId ?? (userHash ? this.world.ownerOf(userHash) : (connection?.userId ?? 0));
    refuseUnless(userId || !userHash, SIGNED_OUT_MESSAGE);
    const handler = this.handlers.get(method);
    refuseUnless(
      !pass || doesPassAllow(pass, method, club, handler && audienceOf(handler)),
      'This page may only show what it was made for',
    );
    // A pass doesn’t sign anybody in on the connection. Each request has to bring it again.
    if (connection && userId && !pass) {
      if (connection.userId !== userId) {
        this.world.recordActivity(userId);
      }
      Object.assign(connection, { userId, credential });
    }

    const trouble = this.troubles.get(method)?.shift();
    const fields = Object.fromEntries(Object.entries(asked).filter(([name]) => !ENVELOPE_FIELDS.has(name)));
    this.received.push({ method, club, userAccountId: userId, fields });
    if (trouble?.delay) {
      await wait(trouble.delay);
    }
    if (trouble?.refuse) throw new Refusal(trouble.refuse);

    // The app repeats a request if it gets no answer. The repeated request gets the stored answer, and isn’t handled
    // twice.
    const key = `${userId} ${method} ${uuid}`;
    let answer = uuid ? this.storedAnswers.get(key) : undefined;
    if (!answer) {
      // Ignore an origin that belongs to somebody else. Otherwise people could keep pushes from others.
      const own = origin?.userId === userId ? origin : undefined;
      const session = new Session(this.world, userId, club, own, credential, pass, waited);
      const begun = this.runHandler(envelope, asked, session);
      if (uuid) {
        runInBackground(() => this.storeAnswer(userId, key, begun));
      }
      answer = begun;
    }
    const text = await answer;
    return trouble?.drop ? undefined : text;
  }

  /**
   * Stores an answer for repeated requests. When the memory is full, the person with the most stored text loses their
   * oldest answer first, so that nobody can push out the answers of others.
   */
  private async storeAnswer(userId: number, key: string, answer: Promise<string>) {
    this.storedAnswers.set(key, answer);
    const { length } = await answer;
    const share = this.storedLengths.get(userId) ?? { length: 0, lengths: new Map<string, number>() };
    this.storedLengths.set(userId, share);
    share.lengths.set(key, length);
    share.length += length;
    this.totalStoredLength += length;
    while (this.totalStoredLength > this.maxStoredLength) {
      const largest = [...this.storedLengths.values()].reduce((one, other) =>
        other.length > one.length ? other : one,
      );
      const [[oldest, freed] = ['', 0]] = largest.lengths;
      this.storedAnswers.delete(oldest);
      largest.lengths.delete(oldest);
      largest.length -= freed;
      this.totalStoredLength -= freed;
    }
  }

  private async runHandler(envelope: Envelope, asked: object, session: Session): Promise<string> {
    const { method } = envelope;
    try {
      const handler = this.handlers.get(method);
      if (!handler) throw new Refusal(`The local server does not know ${method} yet`);
      this.checkAudience(handler, session);
      const request = checkedRequest(method, { ...asked, club: session.club });
      const responseData = await handler(request as never, session);
      for (const { after } of areas) {
        runInBackground(() => after?.(session));
      }
      return createReplyFrame(envelope, { responseType: 'success', responseData });
    } catch (error) {
      return createReplyFrame(envelope, createErrorReply(error, method));
    }
  }

  private checkAudience(handler: object, session: Session) {
    const audience = audienceOf(handler);
    if (audience !== 'anyone') {
      void session.user;
    }
    if (audience !== 'waiting' && audience !== 'member') return;
    const { waiting } = session.member;
    if (audience === 'member' && waiting) throw new Refusal('The club has to accept you first');
  }
}
