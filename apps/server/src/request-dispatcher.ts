import { wait } from '@common/wait';
import { SIGNED_OUT_MESSAGE } from '@common/wire/connection';
import type { Envelope, Frame } from '@common/wire/wire';
import { areas } from './areas';
import { runInBackground } from './background';
import { audienceOf, Refusal, refuseUnless, Session } from './handlers';
import { doesPassAllow, wouldSpeakForOther } from './passes';
import { checkedForm, checkedRequest } from './shapes';
import type { Pass, World } from './world';

/** A request that the server has received, for tests. It contains no credential. */
export interface ReceivedRequest {
  method: string;
  club: string;
  userAccountId: number;
  fields: Record<string, unknown>;
}

/** A signed-in person, and the credential with which they have signed in. */
export interface SignedInUser {
  userId: number;
  credential?: string;
}

/** A failure that a test causes, to check how the app reacts to it. */
export interface Trouble {
  /** Milliseconds to wait before the request is handled. */
  delay?: number;
  /** Refuses the request with this message. */
  refuse?: string;
  /** Handles the request, but never sends the answer. */
  drop?: boolean;
}

type Handler = (request: never, session: Session) => unknown;

/** The names of replies that differ from those of their requests. */
const replyNames = new Map([['sendMessageMkII', 'sendMessage']]);

/** Fields that the app can send with any request. All other fields belong to the request’s method. */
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

function createReplyFrame({ method, club, metadata }: Envelope, reply: Partial<Frame>): string {
  const replyName = replyNames.get(method) ?? method;
  return JSON.stringify({ method: `r_${replyName}`, club: club ?? '', metadata, ...reply });
}

function createErrorReply(error: unknown, method: string): Partial<Frame> {
  if (error instanceof Refusal) {
    return { responseType: 'error', responseMessage: error.message, responseData: error.data };
  }
  console.error(error);
  return { responseType: 'error', responseMessage: `Something went wrong on the server: ${method}` };
}

interface Sender {
  /** 0 if nobody is signed in. */
  userId: number;
  credential: string;
  pass?: Pass;
}

/** The lengths of the stored answers to one person’s requests. */
interface StoredLengths {
  total: number;
  /** The length of each answer by its key, the oldest first. */
  byKey: Map<string, number>;
}

/** Passes each request to the handler of its method, and returns the answer. */
export class RequestDispatcher {
  readonly received: ReceivedRequest[] = [];
  private readonly handlers = new Map<string, Handler>();
  private readonly storedAnswers = new Map<string, Promise<string>>();
  private readonly storedLengths = new Map<number, StoredLengths>();
  private totalStoredLength = 0;
  private readonly troubles = new Map<string, Trouble[]>();

  constructor(
    private readonly world: World,
    /** How many characters of answers the server keeps, in case the app repeats a request. */
    private readonly maxStoredLength = 50_000_000,
  ) {
    for (const area of areas) {
      for (const [method, handler] of Object.entries(area.default(world))) {
        if (this.handlers.has(method)) throw new Error(`Two areas answer ${method}`);
        this.handlers.set(method, handler);
      }
    }
  }

  addTrouble(method: string, trouble: Trouble): void {
    const previousTroubles = this.troubles.get(method) ?? [];
    this.troubles.set(method, [...previousTroubles, trouble]);
  }

  /** Returns the person’s id if the credential is theirs, and otherwise 0. */
  verifiedUserId(userAccountId: unknown, credential: unknown): number {
    const ownerId = this.world.ownerOf(String(credential));
    return Number(userAccountId) === ownerId ? ownerId : 0;
  }

  /**
   * Does what a request asks for, and returns the answer as JSON. If it fails, the answer contains the error. Returns
   * undefined if a test wants this answer to get lost.
   */
  async answer(
    request: Record<string, unknown>,
    /**
     * The websocket through which the request came, or undefined if it came by HTTP. Signing in also signs in this
     * websocket.
     */
    connection?: SignedInUser,
    /** The websocket of the device that sent the request. It gets no pushes about what this request changes. */
    origin: SignedInUser | undefined = connection,
  ): Promise<string | undefined> {
    let envelope: Envelope;
    try {
      envelope = checkedForm('envelope', request);
    } catch (error) {
      // The app always names a method, so this request doesn’t come from the app. Nobody waits for this answer.
      return createReplyFrame({ method: '' }, createErrorReply(error, 'a request'));
    }
    try {
      return await this.answerEnvelope(envelope, request, connection, origin);
    } catch (error) {
      return createReplyFrame(envelope, createErrorReply(error, envelope.method));
    }
  }

  private async answerEnvelope(
    envelope: Envelope,
    request: Record<string, unknown>,
    connection: SignedInUser | undefined,
    origin: SignedInUser | undefined,
  ): Promise<string | undefined> {
    const { method, metadata, userHash } = envelope;
    const club = envelope.club ?? '';
    const { userId, credential, pass } = this.identifySender(envelope, connection);
    const isCredentialInvalid = !!userHash && !userId;
    refuseUnless(!isCredentialInvalid, SIGNED_OUT_MESSAGE);
    if (pass) {
      this.checkPass(pass, method, club);
    } else if (connection && userId) {
      this.signInConnection(connection, userId, credential);
    }

    const trouble = this.troubles.get(method)?.shift();
    this.received.push({ method, club, userAccountId: userId, fields: fieldsOfMethod(request) });
    if (trouble?.delay) {
      await wait(trouble.delay);
    }
    if (trouble?.refuse) throw new Refusal(trouble.refuse);

    // A request can name a websocket that gets no push about the change. Ignore this if the websocket belongs to
    // somebody else, because that person would miss the push.
    const ownOrigin = origin?.userId === userId ? origin : undefined;
    const session = new Session(this.world, userId, club, ownOrigin, credential, pass, metadata?.waited);
    const answer = await this.answerOnce(envelope, request, session);
    return trouble?.drop ? undefined : answer;
  }

  /** Finds out who sends a request. Only the credential says this, because people could write any `userAccountId`. */
  private identifySender({ userHash, apiKey }: Envelope, connection?: SignedInUser): Sender {
    const sentCredential = userHash || apiKey || '';
    const pass = this.world.passFor(sentCredential);
    if (pass) return { userId: pass.userAccountId, credential: sentCredential, pass };
    if (userHash) return { userId: this.world.ownerOf(userHash), credential: userHash };

    return { userId: connection?.userId ?? 0, credential: connection?.credential ?? '' };
  }

  private checkPass(pass: Pass, method: string, club: string): void {
    refuseUnless(!wouldSpeakForOther(pass, method), 'You can’t do this in somebody else’s name');
    const handler = this.handlers.get(method);
    const audience = handler && audienceOf(handler);
    const isAllowed = doesPassAllow(pass, method, club, audience);
    refuseUnless(isAllowed, 'This page may only show what it was made for');
  }

  private signInConnection(connection: SignedInUser, userId: number, credential: string): void {
    const isNewUser = connection.userId !== userId;
    if (isNewUser) {
      this.world.recordActivity(userId);
    }
    Object.assign(connection, { userId, credential });
  }

  /**
   * If the app gets no answer, it repeats the request. Then the server returns the stored answer, and doesn’t do the
   * same thing twice.
   */
  private answerOnce(envelope: Envelope, request: object, session: Session): Promise<string> {
    const { method, metadata } = envelope;
    if (!metadata?.uuid) return this.runHandler(envelope, request, session);

    const key = `${session.userId} ${method} ${metadata.uuid}`;
    const storedAnswer = this.storedAnswers.get(key);
    if (storedAnswer) return storedAnswer;

    const answer = this.runHandler(envelope, request, session);
    runInBackground(() => this.storeAnswer(session.userId, key, answer));
    return answer;
  }

  private async storeAnswer(userId: number, key: string, answer: Promise<string>) {
    this.storedAnswers.set(key, answer);
    const { length } = await answer;
    const lengthsOfUser = this.storedLengths.get(userId) ?? { total: 0, byKey: new Map<string, number>() };
    this.storedLengths.set(userId, lengthsOfUser);
    lengthsOfUser.byKey.set(key, length);
    lengthsOfUser.total += length;
    this.totalStoredLength += length;
    while (this.totalStoredLength > this.maxStoredLength) {
      this.removeOldAnswer();
    }
  }

  /**
   * Removes an old answer to make room for a new one. It belongs to the person whose answers need the most memory. So
   * nobody can push out the answers to other people.
   */
  private removeOldAnswer(): void {
    const lengthsOfBusiestUser = [...this.storedLengths.values()].reduce((longest, lengths) =>
      lengths.total > longest.total ? lengths : longest,
    );
    const [oldestAnswer] = lengthsOfBusiestUser.byKey;
    const [key, length] = oldestAnswer ?? ['', 0];
    this.storedAnswers.delete(key);
    lengthsOfBusiestUser.byKey.delete(key);
    lengthsOfBusiestUser.total -= length;
    this.totalStoredLength -= length;
  }

  private async runHandler(envelope: Envelope, sentRequest: object, session: Session): Promise<string> {
    const { method } = envelope;
    try {
      const handler = this.handlers.get(method);
      if (!handler) throw new Refusal(`The local server does not know ${method} yet`);
      this.checkAudience(handler, session);
      const request = checkedRequest(method, { ...sentRequest, club: session.club });
      const responseData = await handler(request as never, session);
      for (const { after } of areas) {
        runInBackground(() => after?.(session));
      }
      return createReplyFrame(envelope, { responseType: 'success', responseData });
    } catch (error) {
      return createReplyFrame(envelope, createErrorReply(error, method));
    }
  }

  /** Refuses a request from somebody who may not call this handler. */
  private checkAudience(handler: object, session: Session) {
    const audience = audienceOf(handler);
    if (audience === 'anyone') return;

    refuseUnless(session.user, 'Please sign in');
    if (audience === 'account') return;

    // `session.member` refuses people who aren’t in the club.
    const isAccepted = !session.member.waiting;
    refuseUnless(isAccepted || audience === 'waiting', 'The club has to accept you first');
  }
}

function fieldsOfMethod(request: Record<string, unknown>): Record<string, unknown> {
  const fields = Object.entries(request).filter(([name]) => !ENVELOPE_FIELDS.has(name));
  return Object.fromEntries(fields);
}
