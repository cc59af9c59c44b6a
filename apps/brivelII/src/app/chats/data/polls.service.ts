import { inject, Injectable, signal } from '@angular/core';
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

/** Who asks again within this time gets the same answer. */
const HOLDS = 10_000;
/** What is remembered of who was told about polls. */
export const SEEN_POLL_PROMPT = 'seenPollPrompt';
/** A chat that was just opened comes first. */
const BEFORE_PROMPT = 1000;

/** Questions with fixed answers, which a chat asks in one of its messages. */
@Injectable({ providedIn: 'root' })
export class PollsService {
  private readonly userActions = inject(UserActionService);
  private readonly rights = inject(RightsService).rights;
  private readonly labels = inject(ContactLabelService);
  private readonly wss = inject(WebsocketService);
  private readonly cache = inject(SocketSubjectCacheService);
  private readonly toasts = inject(ToastService);
  private readonly addressBook = inject(AddressBookService);

  readonly POLL_TIME_MESSAGE = POLL_TIME_MESSAGE;

  /** True when the open chat should introduce polls beside the button that starts them. */
  readonly toShowPrompt = signal(false);
  private alreadyCheckedPrompt = false;

  private readonly answered = new Subject<PollNews>();
  private readonly saved = new Subject<PollNews>();

  /** News of answers, and of new polls, by this device and others. */
  readonly pollAnswerSubscribe = merge(
    this.answered,
    this.wss.pushes('answerPoll', { everyClub: true }).pipe(map(dirty)),
  );
  readonly savePollSubscribe = merge(
    this.saved,
    this.wss.pushes('savePoll', { everyClub: true }).pipe(map(dirty)),
  );

  /** Nobody heard of the answers before: the connection was lost. */
  hearsSince = 0;

  constructor() {
    this.wss.reconnected.subscribe(() => (this.hearsSince = Date.now()));
    // A chat that is opened from now on shows these answers.
    merge(this.pollAnswerSubscribe, this.savePollSubscribe).subscribe(({ pollQuestion }) => {
      this.cache.getSubject('pollById', pollQuestion.pollQuestionId).lastStart = 0;
    });
    // They waited on the device, so nobody has heard the server's answer.
    this.wss.completedInBackground
      .pipe(filter(({ method }) => method === 'answerPoll'))
      .subscribe(({ pollAnswer }) => void this.lookAgain((pollAnswer as PollAnswer).pollQuestionId));
  }

  /** Ties a new poll to the message that asks it. False when the server refused, which the person was told. */
  async savePoll(
    pollQuestion: PollQuestion,
    attachTo: 'CONVERSATION_MESSAGE',
    attachToId: number,
    club: string,
  ): Promise<PollNews | false> {
    const request = this.wss.request('savePoll', { pollQuestion, attachTo, attachToId }, { club });
    const news = await toastOnError(this.toasts, request);
    if (news) {
      this.saved.next(dirty(news));
    }
    return news;
  }

  /** False when it can't be had. */
  async getPoll(pollQuestionId: number, holds = HOLDS): Promise<{ pollQuestion: PollQuestion } | false> {
    try {
      const { pollQuestion } = await this.cache.request(
        'pollById',
        { pollQuestionId },
        pollQuestionId,
        Math.min(holds, Date.now() - this.hearsSince),
      );
      return { pollQuestion: { ...pollQuestion, lastFetch: Date.now() } };
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      return false;
    }
  }

  /** The poll with the answer, which waits on the device for a network. False when it was refused: the person was told. */
  async answerPoll(pollAnswer: PollAnswer): Promise<PollNews | false> {
    const news = await toastOnError(this.toasts, this.wss.request('answerPoll', { pollAnswer }));
    if (news) {
      this.answered.next(dirty(news));
    }
    return news;
  }

  private async lookAgain(targetId: number): Promise<void> {
    const poll = await this.getPoll(targetId, 0);
    const resourceTag = { targetType: 'POLL_QUESTION', targetId, resourceId: 0 };
    if (poll) {
      this.answered.next(dirty({ ...poll, resourceTag }));
    }
  }

  /** Who looks after others hears once of polls. It is found out once in a run of the app. */
  async checkForPrompt(currentUser: CurrentUser): Promise<void> {
    if (this.alreadyCheckedPrompt) return;

    this.alreadyCheckedPrompt = true;
    const managed = await firstDefinedValue(this.labels.getTeamsIManage(currentUser.addressLabels, true));
    if (!managed.length && !this.rights().clubAdmin) return;
    if (await firstDefinedValue(this.userActions.hasAction(SEEN_POLL_PROMPT))) return;
    setTimeout(() => this.toShowPrompt.set(true), BEFORE_PROMPT);
  }

  /** Contacts by their id, once the address book is there. */
  async makeUserArray(
    userAccountIds: number[],
    currentUser: CurrentUser,
  ): Promise<Map<number, Contact | CurrentUser>> {
    await firstValueFrom(this.addressBook.addressBookReady.pipe(filter(Boolean)));
    const people = userAccountIds.flatMap((id): [number, Contact | CurrentUser][] => {
      const contact = this.addressBook.getContactSync(id);
      if (contact) return [[id, contact]];
      return id === currentUser.userAccountId ? [[id, currentUser]] : [];
    });
    return new Map(people);
  }
}

function dirty({ pollQuestion, ...news }: PollNews): PollNews {
  return { ...news, pollQuestion: { ...pollQuestion, dirty: Date.now() } };
}
