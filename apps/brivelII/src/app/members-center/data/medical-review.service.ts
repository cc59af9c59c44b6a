/*
 * Backfills the medical mark on members from the answers to the club's questions. It reloads the
 * questions, keeps the medical ones, gathers the ids of members whose answers hold medical
 * information, and then saves the mark for those who lack it. The steps run one after another
 * because each one filters with the result of the step before. If no questions come back, or the
 * answers to one question are missing, the run ends before anything is saved and without the final
 * message.
 */
import { inject, Service } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubRegistrationOptionsService } from '@app/registration/data/club-registration-options.service';
import { ProgressService } from '@app/shared/data/progress.service';
import { hasMedicalInfo } from '@common/registration-questions';
import type { Contact } from '@common/wire/contacts';
import type { RegistrationOption } from '@common/wire/registration';
import type { ClubRecord } from '@common/wire/session';
import { isDeletedQuestion } from '../data/form-questions';

/**
 * Marks all members who have given medical information in the registration form. Members who answered before this mark
 * existed don't have it yet.
 */
@Service()
export class MedicalReviewService {
  private readonly addressBook = inject(AddressBookService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly progress = inject(ProgressService);
  private readonly registrationOptions = inject(ClubRegistrationOptionsService);
  private readonly toasts = inject(ToastService);

  async markMembersWithMedicalData(club: ClubRecord): Promise<void> {
    const questions = await this.registrationOptions.reloadClubRegistrationOptions(club);
    if (!questions) return;

    const medicalQuestions = questions.filter(
      (question) => question.medicalData && !isDeletedQuestion(question),
    );
    const memberIds = await this.findMembersWithMedicalInfo(medicalQuestions);
    // An empty set passes this check, so a club without medical answers isn't treated as a
    // failure. Only undefined stops the run here.
    if (!memberIds) return;

    // Shortly after the app has started, not all members are loaded yet.
    await this.loader.withLoader(() => this.addressBook.waitForAllMembers());
    // Members who already have the mark are skipped, so a repeated run doesn't save them again.
    // Reading this list before the wait above could miss members.
    const unmarkedMembers = this.addressBook
      .getViewAddressBook()
      .filter(({ userAccountId, address }) => memberIds.has(userAccountId) && !address.hasMedicalData);
    // Counts successful saves only: with 5 unmarked members and 1 save that returns nothing, the
    // message reports 4.
    let count = 0;
    await this.progress.runWithProgress('regForms.review.working', unmarkedMembers, async (member) => {
      const isSaved = await this.markMember(member);
      if (isSaved) {
        count++;
      }
    });
    void this.toasts.presentToast(this.language.text('regForms.review.done', { count }));
  }

  /** The ids of members whose answers contain medical information. Undefined if a request fails. */
  private async findMembersWithMedicalInfo(
    medicalQuestions: readonly RegistrationOption[],
  ): Promise<Set<number> | undefined> {
    // A set, because the same member can have answered several medical questions.
    const memberIds = new Set<number>();
    for (const question of medicalQuestions) {
      // Suggested questions haven't been asked yet, so they have no answers.
      if (!question.clubOption) continue;

      const { clubRegistrationOptionId } = question.clubOption;
      const answers = await this.registrationOptions.clubRegistrationOptionAnswers(
        clubRegistrationOptionId,
        question.type,
      );
      // One missing result discards the ids found so far, so members are never marked from a
      // partial list.
      if (!answers) return undefined;

      for (const answer of answers.registrationOptionValues) {
        if (hasMedicalInfo(question, answer)) {
          memberIds.add(answer.userAccountId);
        }
      }
    }
    return memberIds;
  }

  private async markMember({ userAccountId, address }: Contact): Promise<boolean> {
    const savedMembers = await this.addressBook.updateProfileFields({
      addressId: address.addressId,
      addressBookId: address.addressBookId,
      targetUserAccountId: userAccountId,
      updateFields: { address: { hasMedicalData: true } },
    });
    return !!savedMembers;
  }
}
