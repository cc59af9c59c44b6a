import type { Operation, StoreReply, StoreRequest } from './store-messages';

const readOperations: Operation[] = [
  'getCollectionData',
  'getRowsBetween',
  'getCollectionRowPk',
  'getSyncTime',
  'save',
];

/** The calls that the store received before the app started. Their answers are valid until something is written. */
export class EarlyCalls {
  private readonly replies = new Map<string, StoreReply[]>();

  constructor(private calls: StoreRequest[]) {}

  storeReply(reply: StoreReply): void {
    if (!this.calls.some(({ uuid }) => uuid === reply.uuid)) return;
    this.replies.set(reply.uuid, [...(this.replies.get(reply.uuid) ?? []), reply]);
  }

  /** Finds an early call with the same content. Returns its `uuid` and the replies that have arrived. */
  takeMatchingCall(request: StoreRequest): { uuid: string; replies: StoreReply[] } | undefined {
    const asked = this.calls.find((call) => isSameCall(call, request));
    if (asked) {
      const replies = this.replies.get(asked.uuid) ?? [];
      this.removeCalls((call) => call === asked);
      return { uuid: asked.uuid, replies };
    }
    const { collectionName } = parametersOf(request);
    if (!readOperations.includes(request.method)) {
      this.removeCalls((call) => !collectionName || parametersOf(call)['collectionName'] === collectionName);
    }
    return undefined;
  }

  private removeCalls(isOver: (call: StoreRequest) => boolean): void {
    for (const call of this.calls.filter(isOver)) {
      this.replies.delete(call.uuid);
    }
    this.calls = this.calls.filter((call) => !isOver(call));
  }
}

const parametersOf = ({ parameters }: StoreRequest) => (parameters ?? {}) as Record<string, unknown>;

function isSameCall(asked: StoreRequest, request: StoreRequest): boolean {
  const [before, now] = [parametersOf(asked), parametersOf(request)];
  const names = new Set([...Object.keys(before), ...Object.keys(now)]);
  return asked.method === request.method && [...names].every((name) => before[name] === now[name]);
}
