import { Component, computed, inject, input, linkedSignal, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ClubService, noClub } from '@app/session/data/club.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { WaitingWritesService } from '@app/session/data/waiting-writes.service';
import { DependantInEventComponent } from '@app/shared/components/dependant-in-event.component';
import type { Person } from '@app/shared/data/person';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { isInConversation } from '@common/conversations';
import { relativeIds } from '@common/members';
import type { Conversation, ConversationMessage, PollAnswer, PollAnswerOption } from '@common/wire/chats';
import { PopoverController } from '@ionic/angular/popover-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { pollDetails } from '../chats.screens';
import { answersForOption, applyPollAnswer, checkIfAnswered, newerPoll } from '../data/poll-view';
import { PollsService } from '../data/polls.service';
import { PollDependantsComponent, type MemberVote } from './poll-dependants.component';

/** The length of the bar for an answer without votes, so that it is still visible. */
const EMPTY_BAR_SHARE = 0.015;

/** A poll in a chat, where members vote with a tap. */
@Component({
  selector: 'app-poll-message',
  imports: [ionic, DependantInEventComponent, SafePipe, TranslatePipe],
  templateUrl: './poll-message.component.html',
  styleUrl: './poll-message.component.css',
})
export class PollMessageComponent {
  private readonly account = inject(UserAccountService);
  private readonly modals = inject(ModalService);
  private readonly polls = inject(PollsService);
  private readonly popovers = inject(PopoverController);
  private readonly writes = inject(WaitingWritesService);

  readonly conversation = input.required<Conversation>();
  readonly message = input.required<ConversationMessage>();
  readonly usersMap = input<ReadonlyMap<number, Person>>(new Map());

  private readonly currentUser = toSignal(inject(AddressBookService).getCurrentUserAddressLabels());
  private readonly currentClub = toSignal(inject(ClubService).currentClub, { initialValue: noClub });
  private readonly ownUserAccountId = computed(
    () => this.currentUser()?.userAccountId ?? this.account.getCurrentUser().userAccountId,
  );

  /** The latest version of the poll from the server. */
  private readonly latestPoll = linkedSignal(() => this.message().poll);
  /** Answers that are being sent. */
  private readonly answersBeingSent = signal<readonly PollAnswer[]>([]);
  /** Answers that are stored on the device until there is a connection. They may be from an earlier visit. */
  protected readonly waitingAnswers = computed(() =>
    this.writes
      .requestsOf('answerPoll')
      .flatMap(({ pollAnswer }) =>
        pollAnswer.pollQuestionId === this.latestPoll()?.pollQuestionId ? pollAnswer : [],
      ),
  );
  protected readonly poll = computed(() => {
    const known = this.latestPoll();
    const answers = [...this.waitingAnswers(), ...this.answersBeingSent()];
    return (
      known &&
      checkIfAnswered(
        answers.reduce(applyPollAnswer, known),
        this.ownUserAccountId(),
        this.dependantsInChat(),
      )
    );
  });

  private readonly dependantsInChat = computed(() => {
    const own = new Set(relativeIds(this.currentUser()?.dependants, this.currentClub().addressBookId));
    return this.conversation()
      .conversationUsers.filter((member) => isInConversation(member) && own.has(member.userAccountId))
      .map(({ userAccountId }) => userAccountId);
  });

  protected readonly optionRows = computed(() => {
    const { pollAnswers = [], pollAnswerOptions = [] } = this.poll() ?? {};
    const isFamily = this.dependantsInChat().length > 0;
    return pollAnswerOptions.map((option) => {
      const answers = answersForOption(option, pollAnswers);
      const given = answers.filter((answer) => answer.dependantAnswer || answer.currentUserAnswer);
      return {
        option,
        count: answers.length,
        share: 100 * (option.answerPercentage || EMPTY_BAR_SHARE),
        family: isFamily ? given.flatMap(({ userAccountId }) => this.findPerson(userAccountId) ?? []) : [],
      };
    });
  });

  /**
   * Chooses an answer, or takes it back. If the person's children are also in the chat, asks first whose answer it is.
   */
  protected async checkForDependants(event: Event, option: PollAnswerOption): Promise<void> {
    event.preventDefault();
    event.stopPropagation();
    if (!this.dependantsInChat().length) return this.answerForOneself(option, !option.checked);

    const answers = answersForOption(option, this.poll()?.pollAnswers ?? []);
    const isChecked = (id: number) => answers.some(({ userAccountId }) => userAccountId === id);
    const popover = await this.popovers.create({
      component: PollDependantsComponent,
      componentProps: {
        votes: [...this.dependantsInChat(), this.ownUserAccountId()].map((userAccountId) => ({
          userAccountId,
          checked: isChecked(userAccountId),
        })),
        usersMap: this.usersMap(),
        currentUser: this.account.getCurrentUser(),
      },
      event,
      reference: 'trigger',
      cssClass: 'dependantsPop',
    });
    await popover.present();
    const { data = [] } = await popover.onDidDismiss<MemberVote[]>();
    await Promise.all(
      data.map(({ userAccountId, checked }) =>
        userAccountId === this.ownUserAccountId()
          ? this.answerForOneself(option, checked)
          : this.savePollAnswer({
              ...this.createAnswer(option, userAccountId),
              checked,
              dependantAnswer: true,
            }),
      ),
    );
  }

  protected async openPollAnswer(event: Event): Promise<void> {
    event.stopPropagation();
    const poll = this.poll();
    const presentingElement = this.account.tabsRouterOutlet?.nativeEl;
    const look = { mode: 'ios', presentingElement, canDismiss: true } as const;
    if (poll) {
      await this.modals.open(pollDetails, { poll, usersMap: this.usersMap() }, look);
    }
  }

  private async answerForOneself(option: PollAnswerOption, checked: boolean): Promise<void> {
    if (checked)
      return this.savePollAnswer({ ...this.createAnswer(option, this.ownUserAccountId()), checked });
    const given = answersForOption(option, this.poll()?.pollAnswers ?? []).find(
      (answer) => answer.userAccountId === this.ownUserAccountId(),
    );
    if (given) {
      await this.savePollAnswer({ ...given, checked });
    }
  }

  private createAnswer({ pollAnswerOptionId, pollQuestionId }: PollAnswerOption, userAccountId: number) {
    const answeredById = this.ownUserAccountId();
    const edited = Date.now();
    return { pollAnswerId: -1, pollAnswerOptionId, pollQuestionId, answeredById, userAccountId, edited };
  }

  /** Shows the answer immediately, and removes it again if the server refuses it. */
  private async savePollAnswer(answer: PollAnswer): Promise<void> {
    this.answersBeingSent.update((others) => [...others, answer]);
    try {
      const news = await this.polls.answerPoll(answer);
      if (news && news.pollQuestion) {
        this.latestPoll.update((known) => newerPoll(known, news.pollQuestion));
      }
    } finally {
      this.answersBeingSent.update((others) => others.filter((other) => other !== answer));
    }
  }

  private findPerson(userAccountId: number): Person | undefined {
    return this.usersMap().get(userAccountId);
  }
}
