import type { Operation, StoreReply, StoreRequest } from './store-messages';

const reading: Operation[] = [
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

  keep(reply: StoreReply): void {
    if (!this.calls.some(({ uuid }) => uuid === reply.uuid)) return;
    this.replies.set(reply.uuid, [...(this.replies.get(reply.uuid) ?? []), reply]);
  }

  /** Finds an early call with the same content. Returns its `uuid` and the replies that have arrived. */
  take(request: StoreRequest): { uuid: string; replies: StoreReply[] } | undefined {
    const asked = this.calls.find((call) => isSame(call, request));
    if (asked) {
      const replies = this.replies.get(asked.uuid) ?? [];
      this.forget((call) => call === asked);
      return { uuid: asked.uuid, replies };
    }
    const { collectionName } = fieldsOf(request);
    if (!reading.includes(request.method)) {
      this.forget((call) => !collectionName || fieldsOf(call)['collectionName'] === collectionName);
    }
    return undefined;
  }

  private forget(isOver: (call: StoreRequest) => boolean): void {
    for (const call of this.calls.filter(isOver)) {
      this.replies.delete(call.uuid);
    }
    this.calls = this.calls.filter((call) => !isOver(call));
  }
}

const fieldsOf = ({ needs }: StoreRequest) => (needs ?? {}) as Record<string, unknown>;

function isSame(asked: StoreRequest, request: StoreRequest): boolean {
  const [before, now] = [fieldsOf(asked), fieldsOf(request)];
  const names = new Set([...Object.keys(before), ...Object.keys(now)]);
  return asked.method === request.method && [...names].every((name) => before[name] === now[name]);
}
