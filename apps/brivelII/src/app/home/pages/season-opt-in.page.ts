/*
 * Collects an answer for the new season from each person who needs one and writes it to their
 * address. Answers already stored on the addresses form the base, and choices made in the modal
 * are laid over them in a signal. The template, the check for completeness and the save all see
 * the merged result through answerOf. Saving sends the answers of all these people at once and
 * closes the modal with true if none is refused.
 */
import { Component, computed, inject, input, signal } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import type { ClubSeason } from '@common/wire/payments/products';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import type { Person } from '../data/family.service';
import { fieldsForSeasonAnswer, storedSeasonAnswer, type SeasonAnswer } from '../data/season-opt-in';

/** Asks a person whether they and their dependants are members in the new season. */
@Component({
  selector: 'app-season-opt-in-modal',
  imports: [ionic, ModalHeadComponent, TranslatePipe, UserImageComponent],
  templateUrl: './season-opt-in.page.html',
  styleUrl: './season-opt-in.page.css',
})
export class SeasonOptInModalComponent extends ModalScreen<boolean> {
  private readonly addressBook = inject(AddressBookService);

  readonly currentUser = input.required<CurrentUser>();
  readonly peopleNeedingOptIn = input.required<Person[]>();
  readonly currentClub = input.required<ClubRecord>();
  readonly requireOptInSeason = input.required<ClubSeason>();

  /**
   * Choices made since the modal opened, by userAccountId. Nothing reaches the server until save
   * runs.
   */
  private readonly newAnswers = signal<Record<number, SeasonAnswer>>({});

  /** The people to ask, with the signed-in person first. */
  protected readonly groups = computed(() => {
    const isMe = ({ userAccountId }: Person) => userAccountId === this.currentUser().userAccountId;
    const people = this.peopleNeedingOptIn();
    // A group without people is dropped, so that no heading stands above an empty list. If two
    // children need an answer but the signed-in person doesn't, just the second group is left.
    return [
      { heading: '', people: people.filter(isMe) },
      { heading: 'seasonOptIn.dependants', people: people.filter((person) => !isMe(person)) },
    ].filter((group) => group.people.length);
  });
  /** The answers that were already given. For example, a second child may have joined later. */
  private readonly storedAnswers = computed(() => {
    // saveAnswer uses the same season with the same fallback to 0, so answers are read and written
    // for one season. Change both together.
    const season = this.currentClub().requireOptInSeasonId ?? 0;
    return Object.fromEntries(
      this.peopleNeedingOptIn().map(({ userAccountId, address }) => [
        userAccountId,
        storedSeasonAnswer(address, season),
      ]),
    );
  });
  /**
   * An empty answer is falsy and counts as missing, so removing an answer makes this false again.
   */
  protected readonly allAnswered = computed(() =>
    this.peopleNeedingOptIn().every(({ userAccountId }) => this.answerOf(userAccountId)),
  );

  protected readonly save = new Task(async () => {
    const people = this.peopleNeedingOptIn();
    // The requests run side by side. A new try sends the answers of all people again, also those
    // saved before. If a request throws, Promise.all rejects and the modal isn't closed.
    const results = await Promise.all(people.map((person) => this.saveAnswer(person)));
    // If an answer was refused, keep the modal open, so that the person can try again.
    const areAllSaved = !results.includes(false);
    if (areAllSaved) {
      await this.close(true);
    }
  });

  /** Returns false if the server refuses the answer. */
  private async saveAnswer({ userAccountId, address }: Person): Promise<boolean> {
    // Without an address there is no record to update. This counts as saved, or such a person
    // would keep the modal open forever.
    if (!address) return true;

    const season = this.currentClub().requireOptInSeasonId ?? 0;
    const result = await this.addressBook.updateProfileFields({
      addressId: address.addressId,
      addressBookId: address.addressBookId,
      targetUserAccountId: userAccountId,
      updateFields: { address: fieldsForSeasonAnswer(this.answerOf(userAccountId), season) },
    });
    // The value false alone means a refusal. A result of undefined also counts as saved.
    return result !== false;
  }

  protected answerOf(userAccountId: number): SeasonAnswer {
    // An empty string must win over the stored answer, so this needs ?? and not ||. With ||, a
    // stored answer that the person has just removed would come back.
    return this.newAnswers()[userAccountId] ?? this.storedAnswers()[userAccountId] ?? '';
  }

  /** Selects an answer, or removes it if it is already selected. */
  protected optInButtonClick(choice: SeasonAnswer, { userAccountId }: Person): void {
    const isAlreadySelected = this.answerOf(userAccountId) === choice;
    const answer = isAlreadySelected ? '' : choice;
    // The record is copied, because a signal doesn't notify its readers if it gets the same object
    // again.
    this.newAnswers.update((answers) => ({ ...answers, [userAccountId]: answer }));
  }
}
