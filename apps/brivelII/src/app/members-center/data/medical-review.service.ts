import { inject, Injectable } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubRegistrationOptionsService } from '@app/registration/data/club-registration-options.service';
import { ProgressService } from '@app/shared/data/progress.service';
import { hasMedicalInfo } from '@common/registration-questions';
import type { ClubRecord } from '@common/wire/session';
import { isDeletedQuestion } from '../data/form-questions';

/**
 * Marks all members who have given medical information in the registration form. Members who answered before this mark
 * existed don't have it yet.
 */
@Injectable({ providedIn: 'root' })
export class MedicalReviewService {
  private readonly addressBook = inject(AddressBookService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly progress = inject(ProgressService);
  private readonly ros = inject(ClubRegistrationOptionsService);
  private readonly toasts = inject(ToastService);

  async markMembersWithMedicalData(club: ClubRecord): Promise<void> {
    const options = await this.ros.getClubRegistrationOptions(club, true);
    if (!options) return;

    const told = new Set<number>();
    for (const question of options.filter((one) => one.medicalData && !isDeletedQuestion(one))) {
      // Suggested questions haven't been asked yet, so they have no answers.
      if (!question.clubOption) continue;
      const { clubRegistrationOptionId: id } = question.clubOption;
      const answers = await this.ros.clubRegistrationOptionAnswers(id, question.type);
      if (!answers) return;
      for (const answer of answers.registrationOptionValues) {
        if (hasMedicalInfo(question, answer)) {
          told.add(answer.userAccountId);
        }
      }
    }
    // Shortly after the app has started, not all members are loaded yet.
    await this.loader.withLoader(() => this.addressBook.waitForAllMembers());
    const unmarked = this.addressBook
      .getViewAddressBook()
      .filter(({ userAccountId, address }) => told.has(userAccountId) && !address.hasMedicalData);
    let count = 0;
    await this.progress.runWithProgress(
      'regForms.review.working',
      unmarked,
      async ({ userAccountId, address }) => {
        const { addressId, addressBookId } = address;
        const updateFields = { address: { hasMedicalData: true } };
        const wish = { addressId, addressBookId, targetUserAccountId: userAccountId, updateFields };
        if (await this.addressBook.updateProfileFields(wish)) {
          count++;
        }
      },
    );
    void this.toasts.presentToast(this.language.text('regForms.review.done', { count }));
  }
}
