import type { Operation, StoreReply, StoreRequest } from './store-messages';

/** The operations that change no rows. */
const readOperations: Operation[] = [
  'getCollectionData',
  'getRowsBetween',
  'getCollectionRowPk',
  'getSyncTime',
  'save',
];

/** The calls that the store received before the app started. Their answers are valid until the rows change. */
export class EarlyCalls {
  private readonly replies = new Map<string, StoreReply[]>();

  constructor(private calls: StoreRequest[]) {}

  /** Stores a reply to an early call until the app makes the same call. */
  storeReply(reply: StoreReply): void {
    const isForEarlyCall = this.calls.some(({ uuid }) => uuid === reply.uuid);
    if (isForEarlyCall) {
      const previousReplies = this.replies.get(reply.uuid) ?? [];
      this.replies.set(reply.uuid, [...previousReplies, reply]);
    }
  }

  /**
   * Finds an equal early call. Returns its `uuid` and the replies that have arrived. If there is none and the new call
   * changes rows, the early answers about these rows are discarded.
   */
  takeMatchingCall(request: StoreRequest): { uuid: string; replies: StoreReply[] } | undefined {
    const earlyCall = this.calls.find((call) => isSameCall(call, request));
    if (!earlyCall) {
      this.discardOutdatedCalls(request);
      return undefined;
    }
    const { uuid } = earlyCall;
    const replies = this.replies.get(uuid) ?? [];
    this.removeCalls((call) => call === earlyCall);
    return { uuid, replies };
  }

  private discardOutdatedCalls(request: StoreRequest): void {
    if (readOperations.includes(request.method)) return;

    const { collectionName } = parametersOf(request);
    const changesAllCollections = !collectionName;
    this.removeCalls(
      (call) => changesAllCollections || parametersOf(call)['collectionName'] === collectionName,
    );
  }

  private removeCalls(isOutdated: (call: StoreRequest) => boolean): void {
    for (const call of this.calls.filter(isOutdated)) {
      this.replies.delete(call.uuid);
    }
    this.calls = this.calls.filter((call) => !isOutdated(call));
  }
}

const parametersOf = ({ parameters }: StoreRequest) => (parameters ?? {}) as Record<string, unknown>;

function isSameCall(call: StoreRequest, otherCall: StoreRequest): boolean {
  const parameters = parametersOf(call);
  const otherParameters = parametersOf(otherCall);
  const names = Object.keys({ ...parameters, ...otherParameters });
  const hasSameParameters = names.every((name) => parameters[name] === otherParameters[name]);
  return call.method === otherCall.method && hasSameParameters;
}
