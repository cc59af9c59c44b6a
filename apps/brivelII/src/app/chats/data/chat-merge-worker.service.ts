import { Service } from '@angular/core';
import type { ConversationMessage } from '@common/wire/chats';
import { BehaviorSubject, filter, firstValueFrom, Subject, takeUntil } from 'rxjs';
import { mergeMessages } from './message-merge';

export interface MergeRequest {
  method: 'mergeMessages';
  uuid: string;
  newMessages: readonly ConversationMessage[];
  existingMessages: readonly ConversationMessage[];
}

export interface MergeAnswer {
  method: string;
  /** The `uuid` of the request. */
  uuid: string;
  merged?: ConversationMessage[];
}

interface MergeWorker {
  worker: Worker;
  busy: boolean;
  uuid: string;
}

/** Fewer messages are merged without the worker, because sending them there would take longer. */
const MIN_MESSAGES_FOR_WORKER = 200;

/** Merges many messages in a worker, so that the interface doesn't freeze after a long absence. */
@Service()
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
    newMessages: readonly ConversationMessage[],
    existingMessages?: readonly ConversationMessage[],
  ): ConversationMessage[] {
    return mergeMessages(newMessages, existingMessages);
  }

  /** Merges new messages into the existing ones. If there are only a few, it does this without the worker. */
  async mergeInWorker(
    newMessages: readonly ConversationMessage[],
    existingMessages: readonly ConversationMessage[] = [],
  ): Promise<ConversationMessage[]> {
    const worker = this.workers.value[0]?.worker;
    if (!worker || newMessages.length < MIN_MESSAGES_FOR_WORKER) {
      return mergeMessages(newMessages, existingMessages);
    }

    const uuid = crypto.randomUUID();
    const answer = this.waitForAnswer(uuid);
    this.setWorkersBusy(true);
    const request: MergeRequest = { method: 'mergeMessages', uuid, newMessages, existingMessages };
    worker.postMessage(request);
    const mergedInWorker = await answer;
    return mergedInWorker ?? mergeMessages(newMessages, existingMessages);
  }

  /** Waits for the merged messages from the worker. Returns undefined if the worker fails. */
  private async waitForAnswer(uuid: string): Promise<ConversationMessage[] | undefined> {
    const answers = this.workRetArray.pipe(
      filter((answer) => answer.uuid === uuid),
      takeUntil(this.workerFailed),
    );
    const answer = await firstValueFrom(answers, { defaultValue: undefined });
    return answer?.merged;
  }

  private setWorkersBusy(busy: boolean): void {
    this.workers.next(this.workers.value.map((worker) => ({ ...worker, busy })));
  }
}
