import { inject, Service, signal } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ToastService } from '@app/platform/data/toast.service';
import { RightsService } from '@app/session/data/rights.service';
import { SocketSubjectCacheService } from '@app/session/data/socket-subject-cache.service';
import { toastOnError } from '@app/session/data/toast-on-error';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import { UserActionService } from '@app/shared/data/user-action.service';
import { firstDefinedValue } from '@common/loadable';
import { POLL_TIME_MESSAGE, type PollAnswer, type PollNews, type PollQuestion } from '@common/wire/chats';
import type { Contact } from '@common/wire/contacts';
import type { CurrentUser } from '@common/wire/session';
import { filter, firstValueFrom, map, merge, Subject } from 'rxjs';

/** How long a poll is cached, in milliseconds. */
const POLL_CACHE_MS = 10_000;
/** The name of the stored action that tells whether somebody has seen the tip about polls. */
export const SEEN_POLL_PROMPT = 'seenPollPrompt';
/** The tip about polls waits for this time, so that a chat can open first. */
const PROMPT_DELAY_MS = 1000;

/** Loads, creates and answers the polls in chats. */
@Service()
export class PollsService {
  private readonly userActions = inject(UserActionService);
  private readonly rights = inject(RightsService).rights;
  private readonly labels = inject(ContactLabelService);
  private readonly socket = inject(WebsocketService);
  private readonly cache = inject(SocketSubjectCacheService);
  private readonly toasts = inject(ToastService);
  private readonly addressBook = inject(AddressBookService);

  readonly POLL_TIME_MESSAGE = POLL_TIME_MESSAGE;

  /** True when the open chat should show the tip about polls. */
  readonly toShowPrompt = signal(false);
  private alreadyCheckedPrompt = false;

  private readonly ownAnswers = new Subject<PollNews>();
  private readonly ownPolls = new Subject<PollNews>();

  /** Emits when a poll is answered, on this device or another one. */
  readonly pollAnswerSubscribe = merge(
    this.ownAnswers,
    this.socket.pushes('answerPoll', { everyClub: true }).pipe(map(withChangeTime)),
  );
  /** Emits when a poll is created, on this device or another one. */
  readonly savePollSubscribe = merge(
    this.ownPolls,
    this.socket.pushes('savePoll', { everyClub: true }).pipe(map(withChangeTime)),
  );

  /** When the connection was last restored. Polls that were cached before may have missed answers. */
  reconnectedAt = 0;

  constructor() {
    this.socket.reconnected.subscribe(() => {
      this.reconnectedAt = Date.now();
    });
    // Marks the cached poll as outdated, so that a chat loads it with the new answers when it shows the poll again.
    merge(this.pollAnswerSubscribe, this.savePollSubscribe).subscribe(({ pollQuestion }) => {
      this.cache.getSubject('pollById', pollQuestion.pollQuestionId).lastStart = 0;
    });
    // An answer that was stored without a connection has now been sent. The poll is loaded again to show its new
    // result.
    this.socket.completedInBackground
      .pipe(filter(({ method }) => method === 'answerPoll'))
      .subscribe(({ pollAnswer }) => void this.reloadPoll((pollAnswer as PollAnswer).pollQuestionId));
  }

  /** Creates a poll for a message. If the server refuses, it shows the error and returns false. */
  async savePoll(
    pollQuestion: PollQuestion,
    attachTo: 'CONVERSATION_MESSAGE',
    attachToId: number,
    club: string,
  ): Promise<PollNews | false> {
    const request = this.socket.request('savePoll', { pollQuestion, attachTo, attachToId }, { club });
    const pollNews = await toastOnError(this.toasts, request);
    if (pollNews) {
      this.ownPolls.next(withChangeTime(pollNews));
    }
    return pollNews;
  }

  /** Loads a poll, or uses a cached one that isn't older than `maxAgeMs`. Returns false if this fails. */
  async getPoll(
    pollQuestionId: number,
    maxAgeMs = POLL_CACHE_MS,
  ): Promise<{ pollQuestion: PollQuestion } | false> {
    const msSinceReconnection = Date.now() - this.reconnectedAt;
    const maxCacheAgeMs = Math.min(maxAgeMs, msSinceReconnection);
    try {
      const { pollQuestion } = await this.cache.request(
        'pollById',
        { pollQuestionId },
        pollQuestionId,
        maxCacheAgeMs,
      );
      return { pollQuestion: { ...pollQuestion, lastFetch: Date.now() } };
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      return false;
    }
  }

  /**
   * Saves an answer, and returns the changed poll. Without a connection, the answer waits on the device. If the server
   * refuses, it shows the error and returns false.
   */
  async answerPoll(pollAnswer: PollAnswer): Promise<PollNews | false> {
    const request = this.socket.request('answerPoll', { pollAnswer });
    const pollNews = await toastOnError(this.toasts, request);
    if (pollNews) {
      this.ownAnswers.next(withChangeTime(pollNews));
    }
    return pollNews;
  }

  private async reloadPoll(pollQuestionId: number): Promise<void> {
    const answer = await this.getPoll(pollQuestionId, 0);
    if (!answer) return;

    const resourceTag = { targetType: 'POLL_QUESTION', targetId: pollQuestionId, resourceId: 0 };
    this.ownAnswers.next(withChangeTime({ ...answer, resourceTag }));
  }

  /** Shows the tip about polls once to administrators and managers of a team. */
  async checkForPrompt(currentUser: CurrentUser): Promise<void> {
    if (this.alreadyCheckedPrompt) return;

    this.alreadyCheckedPrompt = true;
    const managedTeams = await firstDefinedValue(this.labels.getLabelsIManage(currentUser.addressLabels));
    const isForUser = managedTeams.length > 0 || this.rights().clubAdmin;
    if (!isForUser) return;

    const hasSeenPrompt = await firstDefinedValue(this.userActions.hasAction(SEEN_POLL_PROMPT));
    if (!hasSeenPrompt) {
      setTimeout(() => this.toShowPrompt.set(true), PROMPT_DELAY_MS);
    }
  }

  /** Finds people by their ids, after waiting for the address book. */
  async makeUserArray(
    userAccountIds: number[],
    currentUser: CurrentUser,
  ): Promise<Map<number, Contact | CurrentUser>> {
    await firstValueFrom(this.addressBook.addressBookReady.pipe(filter(Boolean)));
    const peopleById = new Map<number, Contact | CurrentUser>();
    for (const id of userAccountIds) {
      const isCurrentUser = id === currentUser.userAccountId;
      const person = this.addressBook.getContactSync(id) ?? (isCurrentUser ? currentUser : undefined);
      if (person) {
        peopleById.set(id, person);
      }
    }
    return peopleById;
  }
}

/** Notes in a poll that it has changed just now. */
function withChangeTime({ pollQuestion, ...pollNews }: PollNews): PollNews {
  return { ...pollNews, pollQuestion: { ...pollQuestion, dirty: Date.now() } };
}
