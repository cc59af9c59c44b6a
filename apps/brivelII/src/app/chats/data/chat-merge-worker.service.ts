import { Injectable } from '@angular/core';
import type { ConversationMessage } from '@common/wire/chats';
import { BehaviorSubject, filter, firstValueFrom, Subject, takeUntil, throwIfEmpty } from 'rxjs';
import { mergeMessages } from './message-merge';

export interface MergeRequest {
  method: 'mergeMessages';
  uuid: string;
  fresh: readonly ConversationMessage[];
  held: readonly ConversationMessage[];
}

export interface MergeAnswer {
  method: string;
  uuid: string;
  merged?: ConversationMessage[];
}

interface MergeWorker {
  worker: Worker;
  busy: boolean;
  uuid: string;
}

/** Below this number of messages, merging them here is faster than sending them to the worker. */
const WORTH_THE_WAY = 200;

/** Merges many messages in a worker, so that the interface doesn't freeze after a long absence. */
@Injectable({ providedIn: 'root' })
export class ChatMergeWorkerService {
  readonly workers = new BehaviorSubject<MergeWorker[]>([]);
  readonly workRetArray = new BehaviorSubject<MergeAnswer>({ method: '', uuid: '' });
  private readonly failed = new Subject<void>();

  constructor() {
    if (typeof Worker === 'undefined') return;
    const worker = new Worker(new URL('./chatter.worker', import.meta.url), {
      type: 'module',
      name: 'chatter-worker',
    });
    this.workers.next([{ worker, busy: false, uuid: crypto.randomUUID() }]);
    worker.onmessage = ({ data }: MessageEvent<MergeAnswer>) => {
      this.mark(false);
      this.workRetArray.next(data);
    };
    worker.onerror = ({ message }) => {
      console.error('Messages merge without their worker', message);
      worker.terminate();
      this.workers.next([]);
      this.failed.next();
    };
  }

  mergeMessages(
    fresh: readonly ConversationMessage[],
    held?: readonly ConversationMessage[],
  ): ConversationMessage[] {
    return mergeMessages(fresh, held);
  }

  /** Merges new messages into the existing ones, in the worker if there are many. */
  async merge(
    fresh: readonly ConversationMessage[],
    held: readonly ConversationMessage[] = [],
  ): Promise<ConversationMessage[]> {
    const worker = this.workers.value[0]?.worker;
    if (!worker || fresh.length < WORTH_THE_WAY) return mergeMessages(fresh, held);

    const uuid = crypto.randomUUID();
    const answer = firstValueFrom(
      this.workRetArray.pipe(
        filter((answered) => answered.uuid === uuid),
        takeUntil(this.failed),
        throwIfEmpty(),
      ),
    );
    this.mark(true);
    worker.postMessage({ method: 'mergeMessages', uuid, fresh, held } satisfies MergeRequest);
    return answer.then(
      ({ merged }) => merged ?? mergeMessages(fresh, held),
      () => mergeMessages(fresh, held),
    );
  }

  private mark(busy: boolean): void {
    this.workers.next(this.workers.value.map((worker) => ({ ...worker, busy })));
  }
}
