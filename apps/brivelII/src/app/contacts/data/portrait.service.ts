import { inject, Service } from '@angular/core';
import { LoaderService } from '@app/platform/data/loader.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { CropperService, ROUND_PICTURE } from '@app/shared/data/images/cropper.service';
import type { Contact } from '@common/wire/contacts';
import type { CurrentUser } from '@common/wire/session';
import { AddressBookService } from './address-book.service';

/** Changes the portrait of the signed-in person, or of somebody whom they look after. */
@Service()
export class PortraitService {
  private readonly account = inject(UserAccountService);
  private readonly addressBook = inject(AddressBookService);
  private readonly cropper = inject(CropperService);
  private readonly loader = inject(LoaderService);

  /** Lets the person choose a new portrait, or remove the old one. Returns true if there is a new one. */
  async getImage(
    fileSelect: HTMLInputElement,
    member: Contact | CurrentUser = this.account.getCurrentUser(),
  ): Promise<boolean> {
    const result = await this.cropper.chooseAndCropPicture(fileSelect, {
      id: member.userAccountId,
      title: 'New Profile image',
      whose: 'profile',
      ...ROUND_PICTURE,
      canRemove: !!member.portraitSource && member.hasProfileImage,
    });
    if (result === 'removeImage') {
      await this.removePortrait(member);
      return false;
    }
    if (!result || !('data' in result) || !result.data) return false;

    await this.showPortrait(member, result.data);
    return true;
  }

  /** Removes the portrait. It stays visible until the server has deleted it. */
  private async removePortrait(member: Contact | CurrentUser): Promise<void> {
    const { address, userAccountId } = member;
    if (!address) return;

    const update = {
      addressId: address.addressId,
      addressBookId: address.addressBookId,
      updateFields: { portraitSource: '' },
      targetUserAccountId: userAccountId,
      sendConfirmationEmail: false,
    };
    const isRemoved = await this.loader.withLoader(() => this.addressBook.updateProfileFields(update), 5000);
    if (isRemoved) {
      this.showOwnPortrait(member, '');
    }
  }

  private async showPortrait(member: Contact | CurrentUser, portraitSource: string): Promise<void> {
    this.showOwnPortrait(member, portraitSource);
    const contact = this.addressBook.getContactSync(member.userAccountId);
    if (contact) {
      await this.addressBook.profilePictureUpdate({ ...contact, portraitSource });
    }
  }

  /**
   * Updates the signed-in person's account if the portrait is theirs. An empty `portraitSource` removes the portrait.
   */
  private showOwnPortrait(member: Contact | CurrentUser, portraitSource: string): void {
    const user = this.account.getCurrentUser();
    if (member.userAccountId !== user.userAccountId) return;

    const updatedUser = {
      ...user,
      portraitSource,
      hasProfileImage: !!portraitSource,
      lastEdited: Date.now(),
    };
    delete updatedUser.localPortraitSource;
    this.account.updateWithNewPortrait(updatedUser);
  }
}
