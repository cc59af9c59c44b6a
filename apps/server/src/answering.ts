import { signedOutWords } from '@common/wire/connection';
import type { Frame } from '@common/wire/wire';
import { areas } from './areas';
import { audienceOf, Refusal, Session } from './handlers';
import { admits } from './passes';
import type { World } from './world';

/** A request as it came, less its `userHash`. */
export interface Received {
  method: string;
  club: string;
  userAccountId: number;
  fields: Record<string, unknown>;
}

/** Who a connection has proven, and by what. */
export interface Proven {
  userId: number;
  credential?: string;
}

/** What a test does to the next answer of a method. */
export interface Trouble {
  /** Milliseconds to wait before the request is handled. */
  delay?: number;
  /** Say no, in these words, and do nothing. */
  refuse?: string;
  /** Do what is asked, but lose the answer on the way. */
  drop?: boolean;
}

type Handler = (request: never, session: Session) => unknown;

/** Some replies are not called as their request. */
const replyNames = new Map([['sendMessageMkII', 'sendMessage']]);

/** What the app tells of itself with every request. */
const envelope = new Set([
  ...['appId', 'realDiskFree', 'memoryUsed', 'mkII', 'isPlatform', 'queueData'],
  ...['activeWidget', 'apiKey', 'origin', 'wak', 'appVersion', 'deviceUUID'],
]);

/** How many characters of answers are kept for requests that are sent again. */
const memory = 50_000_000;

/** Answers requests, however they arrive. */
export class Answering {
  readonly received: Received[] = [];
  private readonly handlers = new Map<string, Handler>();
  private readonly answers = new Map<string, Promise<string>>();
  private remembered = 0;
  private readonly troubles = new Map<string, Trouble[]>();

  constructor(private readonly world: World) {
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

  /** The person that an id and hash prove, or 0. */
  prove(userAccountId: unknown, userHash: unknown): number {
    const id = Number(userAccountId);
    return id && this.world.ownerOf(String(userHash)) === id ? id : 0;
  }

  /** Gives the answer's frame, or nothing when it got lost. What it causes is not pushed to its `origin`. */
  async answer(
    asked: Record<string, unknown>,
    connection?: Proven,
    origin: Proven | undefined = connection,
  ): Promise<string | undefined> {
    const { method, club: named, metadata, userHash, ...others } = asked;
    const fields = Object.fromEntries(Object.entries(others).filter(([name]) => !envelope.has(name)));
    const { uuid, waited } = (metadata as Frame['metadata']) ?? {};
    const club = typeof named === 'string' ? named : '';
    const reply = (answer: Partial<Frame>) => {
      const frame = { method: `r_${replyNames.get(String(method)) ?? String(method)}`, club, metadata };
      return JSON.stringify({ ...frame, ...answer });
    };
    if (typeof method !== 'string') {
      return reply({ responseType: 'error', responseMessage: 'A request names its method' });
    }
    const shown = String(userHash || asked['apiKey'] || '');
    const pass = this.world.passFor(shown);
    const credential = pass ? shown : String(userHash || connection?.credential || '');
    // A method may ask about another person by `userAccountId`; the credential is still that of who asks.
    const userId =
      pass?.userAccountId ?? (userHash ? this.world.ownerOf(String(userHash)) : (connection?.userId ?? 0));
    if (userHash && !userId) {
      return reply({ responseType: 'error', responseMessage: signedOutWords });
    }
    const handler = this.handlers.get(method);
    if (pass && !admits(pass, method, club, handler && audienceOf(handler))) {
      return reply({
        responseType: 'error',
        responseMessage: 'This page may only show what it was made for',
      });
    }
    // A pass proves nobody: what it asks without its credential is refused.
    if (connection && userId && !pass) {
      if (connection.userId !== userId) this.world.seen(userId);
      Object.assign(connection, { userId, credential });
    }

    const trouble = this.troubles.get(method)?.shift();
    this.received.push({ method, club, userAccountId: userId, fields });
    if (trouble?.delay) await new Promise((later) => setTimeout(later, trouble.delay));
    if (trouble?.refuse) return reply({ responseType: 'error', responseMessage: trouble.refuse });

    // The app sends again what stays unanswered. That may not do it twice.
    const key = `${userId} ${method} ${uuid}`;
    let answer = uuid ? this.answers.get(key) : undefined;
    if (!answer) {
      // Nobody keeps from others what they cause by naming the others' connection.
      const own = origin?.userId === userId ? origin : undefined;
      const session = new Session(this.world, userId, club, own, credential, pass, waited);
      answer = this.handle(method, fields, session).then(reply);
      if (uuid) void this.remember(key, answer);
    }
    const text = await answer;
    return trouble?.drop ? undefined : text;
  }

  private async remember(key: string, answer: Promise<string>) {
    this.answers.set(key, answer);
    this.remembered += (await answer).length;
    for (const [oldest, old] of this.answers) {
      if (this.remembered <= memory || oldest === key) break;
      this.answers.delete(oldest);
      this.remembered -= (await old).length;
    }
  }

  private async handle(method: string, fields: unknown, session: Session): Promise<Partial<Frame>> {
    try {
      const handler = this.handlers.get(method);
      if (!handler) throw new Refusal(`The local server does not know ${method} yet`);
      this.admit(handler, session);
      const responseData = await handler(fields as never, session);
      for (const { after } of areas) after?.(session);
      return { responseType: 'success', responseData };
    } catch (error) {
      if (error instanceof Refusal) {
        return { responseType: 'error', responseMessage: error.message, responseData: error.data };
      }
      console.error(error);
      return { responseType: 'error', responseMessage: `The server failed at ${method}` };
    }
  }

  private admit(handler: object, session: Session) {
    const audience = audienceOf(handler);
    if (audience !== 'anyone') void session.user;
    if (audience !== 'waiting' && audience !== 'member') return;
    const { waiting } = session.member;
    if (audience === 'member' && waiting) throw new Refusal('The club has to accept you first');
  }
}
