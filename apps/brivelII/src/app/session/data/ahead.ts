import { Environment } from '@common/environment';
import { socketPath, socketProtocols } from '@common/wire/connection';
import type { Frame } from '@common/wire/wire';
import type { SocketRequest } from './request-queue';
import type { StoreReply, StoreReport, StoreRequest } from './store/store-messages';
import type { SocketEvent, SocketOrder } from './worker-socket';

/** Where the first page is opened. It stands on little, which is asked for ahead. */
export const homePath = /^\/(app(\/dashboard.*)?)?\/?$/;

let tellStanding = () => {};
/** Resolves once the first page shows what it is about, which takes a cheap phone long. */
export const firstPageStands = new Promise<void>((resolve) => (tellStanding = resolve));
export const firstPageShown = (): void => tellStanding();

/** A connection that was opened while the app's own code was still on its way, and what was asked on it. */
export interface Ahead {
  worker: Worker;
  /** Of the rows that the device keeps, with what it was asked, and said until the app took it over. */
  store?: { worker: Worker; calls: StoreRequest[]; said: (StoreReply | StoreReport)[] };
  uuid: string;
  /** How it was opened, and for whom. */
  order: Extract<SocketOrder, { url: string }>;
  /** What came of it until the app took it over. */
  events: SocketEvent[];
  questions: SocketRequest[];
  /** Asks what would have been in the way of the code. */
  askMore(): Promise<void>;
}

declare global {
  /** Null when the app was quicker. */
  var ahead: Ahead | null | undefined;
}

/** Where a connection is opened. Who it is for stands in its protocols. */
export function socketEndpoint(
  host: string,
  userHash: string,
  { ci, userId, ...more }: { ci: string; userId: string; uuid: string; qrId?: string },
): { url: string; protocols: string[] } {
  const query = new URLSearchParams({ ci, userId, appId: Environment.APP_ID, ...more });
  return {
    url: `${host.replace(/^http/, 'ws')}${socketPath}?${query}`,
    protocols: socketProtocols(userHash),
  };
}

/** The name under which something was asked, and its answer if that is there. */
export interface EarlyAnswer {
  uuid: string;
  answer?: Frame;
}

/** An answer that came before its question is for the first who asks the same. */
export class AskedAhead {
  private readonly answers = new Map<string, Frame>();

  constructor(private readonly questions: SocketRequest[]) {}

  take(request: SocketRequest): EarlyAnswer | undefined {
    const at = this.questions.findIndex((question) => isSame(question, request));
    const [asked] = at < 0 ? [] : this.questions.splice(at, 1);
    return asked && { uuid: asked.metadata.uuid, answer: this.answers.get(asked.metadata.uuid) };
  }

  /** False for what answers somebody who waits. */
  keep(frame: Frame): boolean {
    const uuid = frame.metadata?.uuid ?? '';
    const isEarly = this.questions.some(({ metadata }) => metadata.uuid === uuid);
    if (isEarly) {
      this.answers.set(uuid, frame);
    }
    return isEarly;
  }
}

/** What was asked from an earlier time on answers as well. */
function isSame(
  asked: SocketRequest,
  { metadata, queueData, syncTimestamp, ...fields }: SocketRequest,
): boolean {
  void metadata;
  void queueData;
  const isCovered =
    syncTimestamp === asked['syncTimestamp'] || Number(asked['syncTimestamp']) <= Number(syncTimestamp);
  return isCovered && Object.entries(fields).every(([name, value]) => String(asked[name]) === String(value));
}
