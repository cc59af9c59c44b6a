import { inject, Service } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ToastService } from '@app/platform/data/toast.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ModalService } from '@app/shared/modal.service';
import { registrationLinkFor } from '@common/registration-link';
import type { RegistrationAgeGroup } from '@common/wire/registration';
import { optionMenu, regFormPreview } from '../reg-forms.screens';
import { ageGroups } from './form-questions';

export interface PreviewData {
  viewAs: RegistrationAgeGroup | 'PRIVACY';
  justLive: boolean;
}

/** Shows administrators the club's questions as members see them. */
@Service()
export class FormPreviewService {
  private readonly account = inject(UserAccountService);
  private readonly addressBook = inject(AddressBookService);
  private readonly modals = inject(ModalService);
  private readonly toasts = inject(ToastService);

  /** Asks which questions to show, and for which group of members. */
  async choosePreview(tap: Event, isPrivacy: boolean): Promise<void> {
    const options = ['live', 'all'].map((value) => ({ value, label: `regForms.previewOf.${value}` }));
    const choice = await this.modals.open(optionMenu, { options }, { openedBy: tap });
    const justLive = choice === 'live';
    if (isPrivacy) {
      // If the person closes the menu without a choice, all privacy notices are shown, because there are only a few.
      await this.previewForm({ viewAs: 'PRIVACY', justLive });
    } else if (choice) {
      await this.chooseAgeGroup(justLive, tap);
    }
  }

  /** Asks for a group of members, and shows the questions that they get. */
  async chooseAgeGroup(justLive: boolean, tap: Event): Promise<void> {
    const options = ageGroups.map((value) => ({ value, label: `regForms.groups.${value}` }));
    const ageGroup = await this.modals.open(optionMenu, { options }, { openedBy: tap });
    if (ageGroup) {
      await this.previewForm({ viewAs: ageGroup as RegistrationAgeGroup, justLive });
    }
  }

  async previewForm(data: PreviewData): Promise<void> {
    const { userAccountId } = this.account.getCurrentUser();
    const userHash = await this.addressBook.createSignInCredential(userAccountId, 'registration');
    if (!userHash) {
      await this.toasts.presentToast('regForms.noPreview');
      return;
    }

    const { club } = this.account.clubService.getCurrentClub();
    const isInSubfolder = location.href.includes('dedOrUD');
    const baseFolder = isInSubfolder ? '/dedOrUD' : '';
    const url = baseFolder + registrationLinkFor({ club, userAccountId, userHash });
    await this.modals.open(regFormPreview, { data, url }, { cssClass: 'modal-fullscreen' });
  }
}
