/*
 * Shows a poll and saves the votes of the reader and of the reader's children in the chat. The
 * displayed `poll` is never stored: it is computed from the latest server version, the answers
 * waiting on the device and the answers being sent. A tap enters through `checkForDependants`,
 * which asks for whom the answer is if there are children, and each vote to be saved ends in
 * `savePollAnswer`. That method changes only the signals behind `poll`, and the rows follow from
 * there.
 */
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
import { TranslatePipe } from '@ngx-translate/core';
import { pollDependants, pollDetails, type MemberVote } from '../chats.screens';
import { answersForOption, applyPollAnswer, checkIfAnswered, newerPoll } from '../data/poll-view';
import { PollsService } from '../data/polls.service';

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
  private readonly writes = inject(WaitingWritesService);

  readonly conversation = input.required<Conversation>();
  readonly message = input.required<ConversationMessage>();
  /**
   * Empty by default, so that the poll can be shown before the people are known.
   */
  readonly usersMap = input<ReadonlyMap<number, Person>>(new Map());

  /**
   * Undefined until the address book delivers the user, which is why `ownUserAccountId` falls back
   * to the account service.
   */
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
  /**
   * Undefined if the message has no poll, even if answers are pending. `checkIfAnswered` runs
   * last, so that it sees the unconfirmed answers, too.
   */
  protected readonly poll = computed(() => {
    const latestPoll = this.latestPoll();
    // The order matters when both lists touch the same option: answers being sent are applied
    // after the waiting ones.
    const unconfirmedAnswers = [...this.waitingAnswers(), ...this.answersBeingSent()];
    if (!latestPoll) return undefined;

    // `reduce` also passes an index and the array to `applyPollAnswer`, so that function must not
    // get further parameters with another meaning.
    const pollWithAnswers = unconfirmedAnswers.reduce(applyPollAnswer, latestPoll);
    return checkIfAnswered(pollWithAnswers, this.ownUserAccountId(), this.dependantsInChat());
  });

  /** False if only the person who asked sees who has given which answer. */
  protected readonly showsNames = computed(
    () => !this.conversation().broadcast && !this.message().broadcastMessage,
  );

  /**
   * Ids of the reader's children who take part in this chat. With children 5 and 8 and
   * participants 8 and 9 the result is [8]. It stays empty as long as the current user is unknown,
   * and votes then count for the reader alone.
   */
  private readonly dependantsInChat = computed(() => {
    const { addressBookId } = this.currentClub();
    const dependantIds = new Set(relativeIds(this.currentUser()?.dependants, addressBookId));
    return this.conversation()
      .conversationUsers.filter((user) => isInConversation(user) && dependantIds.has(user.userAccountId))
      .map(({ userAccountId }) => userAccountId);
  });

  /**
   * Prepares the bar, the count and the family pictures for each option. A percentage of 0.25
   * becomes a share of 25, while 0 or a missing one becomes 1.5, so a thin bar remains. Without a
   * poll there are no rows.
   */
  protected readonly optionRows = computed(() => {
    const { pollAnswers = [], pollAnswerOptions = [] } = this.poll() ?? {};
    const hasDependants = this.dependantsInChat().length > 0;
    return pollAnswerOptions.map((option) => {
      const answers = answersForOption(option, pollAnswers);
      const familyAnswers = answers.filter((answer) => answer.dependantAnswer || answer.currentUserAnswer);
      // People missing from the map are skipped here but still included in `count`. If three
      // family members voted and one is unknown, two pictures are shown.
      const familyMembers = familyAnswers.flatMap((answer) => this.findPerson(answer.userAccountId) ?? []);
      return {
        option,
        count: answers.length,
        share: 100 * (option.answerPercentage || EMPTY_BAR_SHARE),
        family: hasDependants ? familyMembers : [],
      };
    });
  });

  /**
   * Chooses an answer, or takes it back. If the person's children are also in the chat, asks first whose answer it is.
   */
  protected async checkForDependants(event: Event, option: PollAnswerOption): Promise<void> {
    // Without these two calls the browser's default action and click handlers further up would
    // also react to the tap.
    event.preventDefault();
    event.stopPropagation();
    if (this.dependantsInChat().length) {
      const changedVotes = await this.askForFamilyVotes(event, option);
      // The votes are sent side by side. If one fails, this promise rejects, but the others still
      // run to their end.
      await Promise.all(changedVotes.map((vote) => this.saveFamilyVote(option, vote)));
    } else {
      // `option.checked` is the state before the tap, so its opposite is saved.
      await this.saveOwnVote(option, !option.checked);
    }
  }

  /** Asks which members of the family choose this answer. Returns the votes that have changed. */
  private async askForFamilyVotes(event: Event, option: PollAnswerOption): Promise<MemberVote[]> {
    const answers = answersForOption(option, this.poll()?.pollAnswers ?? []);
    const voterIds = new Set(answers.map(({ userAccountId }) => userAccountId));
    // Children come first and the reader last. With children 5 and 8, reader 3 and a vote by 8,
    // the dialog gets 5 unticked, 8 ticked and 3 unticked.
    const familyIds = [...this.dependantsInChat(), this.ownUserAccountId()];
    const votes = familyIds.map((userAccountId) => ({ userAccountId, checked: voterIds.has(userAccountId) }));
    const inputs = { votes, usersMap: this.usersMap(), currentUser: this.account.getCurrentUser() };
    const changedVotes = await this.modals.open(pollDependants, inputs, { openedBy: event });
    // Without a result nothing is saved.
    return changedVotes ?? [];
  }

  /**
   * The reader's own vote takes the same path as without children. A child's vote is sent as a new
   * answer marked with `dependantAnswer`, whether it is given or taken back.
   */
  private async saveFamilyVote(
    option: PollAnswerOption,
    { userAccountId, checked }: MemberVote,
  ): Promise<void> {
    if (userAccountId === this.ownUserAccountId()) {
      await this.saveOwnVote(option, checked);
    } else {
      const answer = this.createAnswer(option, userAccountId);
      await this.savePollAnswer({ ...answer, checked, dependantAnswer: true });
    }
  }

  protected async openPollAnswer(event: Event): Promise<void> {
    event.stopPropagation();
    const poll = this.poll();
    if (!poll) return;

    // Ionic shows a modal as a card above the page behind it only in `ios` mode and with a
    // presenting element, so the mode is fixed for other platforms as well.
    const presentingElement = this.account.tabsRouterOutlet?.nativeEl;
    const modalStyle = { mode: 'ios', presentingElement, canDismiss: true } as const;
    await this.modals.open(pollDetails, { poll, usersMap: this.usersMap() }, modalStyle);
  }

  /**
   * Giving a vote creates a new answer, while taking it back needs the existing one.
   */
  private async saveOwnVote(option: PollAnswerOption, checked: boolean): Promise<void> {
    const ownId = this.ownUserAccountId();
    if (checked) {
      const newAnswer = this.createAnswer(option, ownId);
      await this.savePollAnswer({ ...newAnswer, checked });
      return;
    }

    const answers = answersForOption(option, this.poll()?.pollAnswers ?? []);
    const answerToRemove = answers.find(({ userAccountId }) => userAccountId === ownId);
    // Nothing is sent if the reader has no answer for this option.
    if (answerToRemove) {
      // The copy keeps the existing `pollAnswerId`, so the request refers to the answer that is
      // already there.
      await this.savePollAnswer({ ...answerToRemove, checked });
    }
  }

  /**
   * `answeredById` is the reader, and `userAccountId` is the person the vote counts for: if reader
   * 3 votes for child 8, they are 3 and 8. Callers must add `checked`.
   */
  private createAnswer({ pollAnswerOptionId, pollQuestionId }: PollAnswerOption, userAccountId: number) {
    return {
      pollAnswerId: -1,
      pollAnswerOptionId,
      pollQuestionId,
      answeredById: this.ownUserAccountId(),
      userAccountId,
      edited: Date.now(),
    };
  }

  /** Shows the answer immediately, and removes it again if the server refuses it. */
  private async savePollAnswer(answer: PollAnswer): Promise<void> {
    this.answersBeingSent.update((answers) => [...answers, answer]);
    try {
      const response = await this.polls.answerPoll(answer);
      if (response && response.pollQuestion) {
        // Several answers can be on their way at once, and their responses may arrive in any
        // order. `newerPoll` therefore gets both versions instead of the response simply replacing
        // the current one.
        this.latestPoll.update((poll) => newerPoll(poll, response.pollQuestion));
      }
    } finally {
      // Runs after `latestPoll` has been updated, so a confirmed answer doesn't vanish in between.
      // After an error it takes the answer back, and the error goes on to the caller. Comparing by
      // identity removes just this answer, even if another one has the same content.
      this.answersBeingSent.update((answers) => answers.filter((other) => other !== answer));
    }
  }

  private findPerson(userAccountId: number): Person | undefined {
    return this.usersMap().get(userAccountId);
  }
}
