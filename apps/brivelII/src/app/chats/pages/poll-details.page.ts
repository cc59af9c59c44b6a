/*
 * Lists, for each option of a poll, how many people chose it and which of them may be named. The
 * poll that was passed in is shown first and is replaced as a whole when an update with the same
 * id arrives. Each answer is matched to a person through the given map, then through the address
 * book. Answers without a usable user id count towards the totals but get no row, and a note below
 * the options mentions them.
 */
import { Component, computed, inject, input, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import type { Person } from '@app/shared/data/person';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { fullName } from '@common/members';
import type { PollAnswer, PollQuestion } from '@common/wire/chats';
import { TranslatePipe } from '@ngx-translate/core';
import { filter, map } from 'rxjs';
import { answersForOption } from '../data/poll-view';
import { PollsService } from '../data/polls.service';

/** For each answer, this many names are shown until the person opens the complete list. */
const MAX_NAMES_AT_FIRST = 4;

/** Shows which members have chosen which answer. */
@Component({
  selector: 'app-poll-details',
  imports: [ionic, ModalHeadComponent, SafePipe, TranslatePipe, UserImageComponent],
  template: `
    <app-modal-head [title]="'chatView.polls.title' | translate" />
    <ion-content>
      <p class="question" [innerHTML]="poll().questionText | safe: 'message'"></p>
      @for (option of options(); track option.id) {
        <section>
          <h2>
            <span>{{ option.text }}</span> <b>{{ option.count }}</b>
          </h2>
          @if (option.answers.length) {
            <ion-list class="card list" [class.all]="expandedOptionId() === option.id">
              @for (answer of option.visibleAnswers; track answer.id) {
                <ion-item>
                  @if (answer.person; as person) {
                    <app-user-image slot="start" aria-hidden="true" [contact]="person" />
                  }
                  <ion-label class="clip">
                    <h3 class="clip">
                      @if (answer.person; as person) {
                        {{ person.firstName }} {{ person.lastName }}
                      } @else {
                        {{ 'chatView.polls.formerMember' | translate }}
                      }
                    </h3>
                    @if (answer.guardianName; as name) {
                      <p class="clip">{{ 'chatView.polls.answeredBy' | translate: { name } }}</p>
                    }
                  </ion-label>
                </ion-item>
              }
              @if (!expandedOptionId() && option.answers.length > option.visibleAnswers.length) {
                <ion-item button [detail]="false" (click)="expandedOptionId.set(option.id)">
                  <ion-label class="more">{{
                    'chatView.polls.showAll' | translate: { count: option.answers.length }
                  }}</ion-label>
                </ion-item>
              }
            </ion-list>
          }
        </section>
      }
      @if (hasPrivateAnswers()) {
        <p>{{ 'chatView.polls.privateAnswers' | translate }}</p>
      }
    </ion-content>
  `,
  styles: `
    .question {
      font: var(--kit-title);
      overflow-wrap: anywhere;
    }
    h2 {
      display: flex;
      justify-content: space-between;
      gap: var(--space-3);
      margin-block-end: var(--space-2);
      font: var(--text-name);
      overflow-wrap: anywhere;
    }
    .all {
      max-block-size: 60vh;
      overflow-y: auto;
    }
    .more {
      color: var(--first-text);
      font-weight: 650;
    }
  `,
})
export class PollDetailsComponent extends ModalScreen<void> {
  /**
   * The state of the poll when the page was opened. Its id also selects the updates that concern
   * this page.
   */
  readonly poll = input.required<PollQuestion>();
  /**
   * Searched before the address book. It doesn't have to contain everybody who answered.
   */
  readonly usersMap = input.required<ReadonlyMap<number, Person>>();

  /**
   * Undefined until the address book arrives. Names that were missing are filled in then, because
   * the options are computed again when this signal changes.
   */
  private readonly members = toSignal(inject(AddressBookService).viewAddressBook);
  /** The poll with new answers. Undefined if nobody has answered since this page was opened. */
  private readonly updatedPoll = toSignal(
    inject(PollsService).pollAnswerSubscribe.pipe(
      map(({ pollQuestion }) => pollQuestion),
      filter(({ pollQuestionId }) => pollQuestionId === this.poll().pollQuestionId),
    ),
  );
  /** The id of the option for which all names are shown. */
  protected readonly expandedOptionId = signal(0);
  /**
   * An update wins over the input from its arrival on. Options and answers are both taken from
   * this one object, so they always belong to the same state of the poll.
   */
  private readonly latestPoll = computed(() => this.updatedPoll() ?? this.poll());
  /**
   * A poll without answers gives false, because every() is true for an empty list.
   */
  protected readonly hasPrivateAnswers = computed(() => !this.latestPoll().pollAnswers.every(isNamed));
  /**
   * Prepares everything that the template shows for an option. It depends on the poll, the
   * expanded option and the people, so a tap on "show all" also runs it again.
   */
  protected readonly options = computed(() => {
    const { pollAnswerOptions, pollAnswers } = this.latestPoll();
    return pollAnswerOptions.map((option) => {
      const id = option.pollAnswerOptionId;
      // Kept separately from the named answers, because the count has to include the private ones.
      const allAnswers = answersForOption(option, pollAnswers);
      // Private answers are removed before the people are looked up. Otherwise they would appear
      // as rows for former members.
      const answers = allAnswers.filter(isNamed).map((answer) => this.describeAnswer(answer));
      const isExpanded = this.expandedOptionId() === id;
      // With 7 answers of which 2 are private, the count is 7, five answers are named and four are
      // visible at first. The last row then offers to show all 5, and expanding the option shows
      // them.
      const visibleAnswers = isExpanded ? answers : answers.slice(0, MAX_NAMES_AT_FIRST);
      return { id, text: option.answerText, count: allAnswers.length, answers, visibleAnswers };
    });
  });

  /** Returns the member to whom an answer belongs, and the name of the person who answered for them. */
  private describeAnswer({ userAccountId, answeredById }: PollAnswer) {
    // Equal ids mean that the member answered personally, so no second name is looked up.
    const isOwnAnswer = answeredById === userAccountId;
    // If the person who answered can't be found, guardianName stays undefined and the template
    // leaves out the line about them.
    const guardian = isOwnAnswer ? undefined : this.findPerson(answeredById);
    return {
      id: userAccountId,
      person: this.findPerson(userAccountId),
      guardianName: guardian && fullName(guardian),
    };
  }

  /**
   * Undefined means that neither source knows the id. For the member of an answer the template
   * then shows the text for a former member instead of a name, and no picture.
   */
  private findPerson(id: number): Person | undefined {
    // The members may still be loading when this page opens.
    return this.usersMap().get(id) ?? this.members()?.find(({ userAccountId }) => userAccountId === id);
  }
}

/** Whether the reader may know who gave an answer. The server hides this in polls of one person to many. */
const isNamed = ({ userAccountId }: PollAnswer) => userAccountId > 0;
