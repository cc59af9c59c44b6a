/*
 * Lets a person tick for which family members an answer of a poll is chosen. The `votes` input
 * stays as it is: ticks are collected in `changedVotes`, and `voteRows` lays them over the input
 * for display. The button and a dismissal both return the same result, built from the rows that
 * were touched.
 */
import { Component, computed, input, signal } from '@angular/core';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import type { Person } from '@app/shared/data/person';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import type { CurrentUser } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import type { MemberVote } from '../chats.screens';

/** Asks which members of the family choose an answer of a poll. The result contains the votes that have changed. */
@Component({
  selector: 'app-poll-dependants',
  imports: [ionic, TranslatePipe, UserImageComponent],
  template: `
    <header>
      <h2>{{ 'chatView.polls.forWhom' | translate }}</h2>
      <ion-button size="small" (click)="close(findChangedVotes())">{{
        'chatView.polls.done' | translate
      }}</ion-button>
    </header>
    <ion-list lines="none">
      @for (row of voteRows(); track row.userAccountId) {
        <ion-item>
          @if (row.person; as person) {
            <app-user-image slot="start" aria-hidden="true" [width]="32" [contact]="person" />
          }
          <ion-checkbox
            justify="space-between"
            [checked]="row.checked"
            (ionChange)="changeVote(row.userAccountId, $event.detail.checked)"
          >
            {{ row.person?.firstName }} {{ row.person?.lastName }}
          </ion-checkbox>
        </ion-item>
      }
    </ion-list>
  `,
  styles: `
    header {
      display: flex;
      align-items: center;
      justify-content: space-between;
      gap: var(--space-3);
      padding: var(--space-3) var(--space-4);
    }
    h2 {
      font: var(--text-name);
    }
  `,
})
export class PollDependantsComponent extends ModalScreen<MemberVote[]> {
  /** The votes of the person's children in the chat, followed by the person's own vote. */
  readonly votes = input.required<MemberVote[]>();
  readonly usersMap = input.required<ReadonlyMap<number, Person>>();
  readonly currentUser = input.required<CurrentUser>();

  /**
   * Holds the latest state of the checkboxes that were used, by account id. A missing entry means
   * that the vote from the input applies.
   */
  private readonly changedVotes = signal<ReadonlyMap<number, boolean>>(new Map());
  /**
   * The `??` matters because false is a real change: a vote that came in as true and was unticked
   * must show false, and only a missing entry may fall back to the input.
   */
  protected readonly voteRows = computed(() =>
    this.votes().map(({ userAccountId, checked }) => ({
      userAccountId,
      checked: this.changedVotes().get(userAccountId) ?? checked,
      person: this.findPerson(userAccountId),
    })),
  );

  /**
   * The map may lack the current user, whose own data then fills the gap. For other unknown ids
   * the result is undefined, and the row has no picture.
   */
  private findPerson(userAccountId: number): Person | undefined {
    const person = this.usersMap().get(userAccountId);
    const currentUser = this.currentUser();
    const isCurrentUser = userAccountId === currentUser.userAccountId;
    return person ?? (isCurrentUser ? currentUser : undefined);
  }

  protected changeVote(userAccountId: number, checked: boolean): void {
    // Creates a new map, because a signal doesn't notify its readers when the same object is
    // changed in place. The last pair wins for a repeated id, so each member has at most one
    // entry.
    this.changedVotes.update((votes) => new Map([...votes, [userAccountId, checked]]));
  }

  /**
   * Leaves out rows that nobody touched, and strips the person from the others.
   */
  protected findChangedVotes(): MemberVote[] {
    return this.voteRows()
      .filter(({ userAccountId }) => this.changedVotes().has(userAccountId))
      .map(({ userAccountId, checked }) => ({ userAccountId, checked }));
  }

  /** People who tap beside the menu expect that their answers count, too. */
  protected override resultOnDismiss(): MemberVote[] {
    // Gives an empty list, not undefined, if no checkbox was used.
    return this.findChangedVotes();
  }
}
