import { Environment } from '@common/environment';
import { socketPath, socketProtocols } from '@common/wire/connection';
import type { Frame } from '@common/wire/wire';
import type { SocketRequest } from './request-queue';
import type { StoreReply, StoreReport, StoreRequest } from './store/store-messages';
import type { SocketCommand, SocketEvent } from './worker-socket';

/**
 * Matches the paths that open home. If the app starts with one of them, the data of home is requested while the app is
 * still being downloaded.
 */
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
  /**
   * The worker for the data on the device. Until the app takes it over, its calls and its messages are collected here.
   */
  store?: { worker: Worker; calls: StoreRequest[]; messages: (StoreReply | StoreReport)[] };
  uuid: string;
  /** The message that opened the connection. It contains the address and the person's credential. */
  openCommand: Extract<SocketCommand, { url: string }>;
  /** The events of the connection until the app takes it over. */
  events: SocketEvent[];
  requests: SocketRequest[];
  /** Downloads the files of the other tabs. Call this when home is visible. */
  downloadOtherTabs(): Promise<void>;
}

declare global {
  /**
   * Undefined until a connection is opened early. The app sets null if it starts first, because it then connects by
   * itself.
   */
  var earlyConnection: EarlyConnection | null | undefined;
}

/** Returns the address of the websocket. The person's credential is in the protocols. */
export function socketEndpoint(
  host: string,
  userHash: string,
  parameters: { connectionNumber: number; userId: string; uuid: string; qrId?: string },
): { url: string; protocols: string[] } {
  const { connectionNumber, userId, ...otherParameters } = parameters;
  const query = new URLSearchParams({
    ci: String(connectionNumber),
    userId,
    appId: Environment.APP_ID,
    ...otherParameters,
  });
  const websocketHost = host.replace(/^http/, 'ws');
  return { url: `${websocketHost}${socketPath}?${query}`, protocols: socketProtocols(userHash) };
}

/** The id of an early request, and its answer if this has already arrived. */
export interface EarlyAnswer {
  uuid: string;
  answer?: Frame;
}

/**
 * The requests that were sent before the app started. When the app sends an equal request for the first time, it uses
 * the answer to the early one.
 */
export class EarlyRequests {
  private readonly answers = new Map<string, Frame>();

  constructor(private readonly requests: SocketRequest[]) {}

  /** Finds an early request whose answer can be used for this request. Each early answer is used only once. */
  takeMatchingRequest(request: SocketRequest): EarlyAnswer | undefined {
    const index = this.requests.findIndex((earlyRequest) => hasSuitableAnswer(earlyRequest, request));
    if (index === -1) return undefined;

    const [earlyRequest] = this.requests.splice(index, 1);
    const { uuid } = earlyRequest!.metadata;
    return { uuid, answer: this.answers.get(uuid) };
  }

  /** Stores the answer to an early request that the app hasn't repeated yet. Returns false for all other answers. */
  storeAnswer(frame: Frame): boolean {
    const uuid = frame.metadata?.uuid ?? '';
    const isForEarlyRequest = this.requests.some(({ metadata }) => metadata.uuid === uuid);
    if (isForEarlyRequest) {
      this.answers.set(uuid, frame);
    }
    return isForEarlyRequest;
  }
}

/**
 * Whether the answer to an early request can be used for `request`. If it contains too many changes, that does no harm.
 */
function hasSuitableAnswer(earlyRequest: SocketRequest, request: SocketRequest): boolean {
  const ignoredFields = ['metadata', 'queueData', 'syncTimestamp'];
  const comparedFields = Object.keys(request).filter((field) => !ignoredFields.includes(field));
  const isSameRequest = comparedFields.every(
    (field) => String(earlyRequest[field]) === String(request[field]),
  );
  const earlySyncTime = earlyRequest['syncTimestamp'];
  const syncTime = request['syncTimestamp'];
  const hasAllChanges = earlySyncTime === syncTime || Number(earlySyncTime) <= Number(syncTime);
  return isSameRequest && hasAllChanges;
}
