import { Injectable } from '@angular/core';
import type { ConversationMessage } from '@common/wire/chats';
import { BehaviorSubject, filter, firstValueFrom, Subject, takeUntil, throwIfEmpty } from 'rxjs';
import { mergeMessages } from './message-merge';

export interface MergeRequest {
  method: 'mergeMessages';
  uuid: string;
  newVersions: readonly ConversationMessage[];
  existing: readonly ConversationMessage[];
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
const MIN_MESSAGES_FOR_WORKER = 200;

/** Merges many messages in a worker, so that the interface doesn't freeze after a long absence. */
@Injectable({ providedIn: 'root' })
export class ChatMergeWorkerService {
  readonly workers = new BehaviorSubject<MergeWorker[]>([]);
  readonly workRetArray = new BehaviorSubject<MergeAnswer>({ method: '', uuid: '' });
  private readonly workerFailed = new Subject<void>();

  constructor() {
    if (typeof Worker === 'undefined') return;
    const worker = new Worker(new URL('./chatter.worker', import.meta.url), {
      type: 'module',
      name: 'chatter-worker',
    });
    this.workers.next([{ worker, busy: false, uuid: crypto.randomUUID() }]);
    worker.onmessage = ({ data }: MessageEvent<MergeAnswer>) => {
      this.setWorkersBusy(false);
      this.workRetArray.next(data);
    };
    worker.onerror = ({ message }) => {
      console.error('Messages merge without their worker', message);
      worker.terminate();
      this.workers.next([]);
      this.workerFailed.next();
    };
  }

  mergeMessages(
    fresh: readonly ConversationMessage[],
    held?: readonly ConversationMessage[],
  ): ConversationMessage[] {
    return mergeMessages(fresh, held);
  }

  /** Merges new messages into the existing ones, in the worker if there are many. */
  async mergeInWorker(
    fresh: readonly ConversationMessage[],
    held: readonly ConversationMessage[] = [],
  ): Promise<ConversationMessage[]> {
    const worker = this.workers.value[0]?.worker;
    if (!worker || fresh.length < MIN_MESSAGES_FOR_WORKER) return mergeMessages(fresh, held);

    const uuid = crypto.randomUUID();
    const answer = firstValueFrom(
      this.workRetArray.pipe(
        filter((answered) => answered.uuid === uuid),
        takeUntil(this.workerFailed),
        throwIfEmpty(),
      ),
    );
    this.setWorkersBusy(true);
    worker.postMessage({
      method: 'mergeMessages',
      uuid,
      newVersions: fresh,
      existing: held,
    } satisfies MergeRequest);
    return answer.then(
      ({ merged }) => merged ?? mergeMessages(fresh, held),
      () => mergeMessages(fresh, held),
    );
  }

  private setWorkersBusy(busy: boolean): void {
    this.workers.next(this.workers.value.map((worker) => ({ ...worker, busy })));
  }
}
