import { Environment } from '@common/environment';
import { socketPath, socketProtocols } from '@common/wire/connection';
import type { Frame } from '@common/wire/wire';
import type { SocketRequest } from './request-queue';
import type { StoreReply, StoreReport, StoreRequest } from './store/store-messages';
import type { SocketCommand, SocketEvent } from './worker-socket';

/** The addresses that open home. Only for these, data is requested before the app has been downloaded. */
export const homePathPattern = /^\/(app(\/dashboard.*)?)?\/?$/;

let resolveFirstPageVisible = () => {};
/** Resolves when the first page shows its content, which can take long on a cheap phone. */
export const firstPageVisible = new Promise<void>((resolve) => (resolveFirstPageVisible = resolve));
export const reportFirstPageVisible = (): void => resolveFirstPageVisible();

/**
 * The connection that `load-home-early.ts` opens while the app is still being downloaded, with the requests sent over
 * it.
 */
export interface EarlyConnection {
  worker: Worker;
  /** The worker for the data on the device, with its calls and replies until the app takes it over. */
  store?: { worker: Worker; calls: StoreRequest[]; messages: (StoreReply | StoreReport)[] };
  uuid: string;
  /** The message that opened the connection. It contains the address and the person's credential. */
  openCommand: Extract<SocketCommand, { url: string }>;
  /** The events of the connection until the app takes it over. */
  events: SocketEvent[];
  requests: SocketRequest[];
  /** Downloads files that the app needs later. Call it when the app's own code has been downloaded. */
  downloadOtherTabs(): Promise<void>;
}

declare global {
  /** Null if the app started before the connection could be opened early. */
  var earlyConnection: EarlyConnection | null | undefined;
}

/** The address of the websocket. The person's credential is in the protocols. */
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

/** The id of an early request, and its answer if it has already arrived. */
export interface EarlyAnswer {
  uuid: string;
  answer?: Frame;
}

/** Stores the answers to early requests. The first equal request of the app gets the answer. */
export class EarlyRequests {
  private readonly answers = new Map<string, Frame>();

  constructor(private readonly requests: SocketRequest[]) {}

  takeMatchingRequest(request: SocketRequest): EarlyAnswer | undefined {
    const at = this.requests.findIndex((question) => isAnsweredBy(question, request));
    const [asked] = at < 0 ? [] : this.requests.splice(at, 1);
    return asked && { uuid: asked.metadata.uuid, answer: this.answers.get(asked.metadata.uuid) };
  }

  /** Stores the answer to an early request that the app hasn't repeated yet. Returns false for all other answers. */
  storeAnswer(frame: Frame): boolean {
    const uuid = frame.metadata?.uuid ?? '';
    const isEarly = this.requests.some(({ metadata }) => metadata.uuid === uuid);
    if (isEarly) {
      this.answers.set(uuid, frame);
    }
    return isEarly;
  }
}

/** Whether the early request also answers this one. It may have asked for the changes since an earlier time. */
function isAnsweredBy(
  asked: SocketRequest,
  { metadata, queueData, syncTimestamp, ...fields }: SocketRequest,
): boolean {
  void metadata;
  void queueData;
  const isCovered =
    syncTimestamp === asked['syncTimestamp'] || Number(asked['syncTimestamp']) <= Number(syncTimestamp);
  return isCovered && Object.entries(fields).every(([name, value]) => String(asked[name]) === String(value));
}
