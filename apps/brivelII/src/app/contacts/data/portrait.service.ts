import { inject, Injectable } from '@angular/core';
import { LoaderService } from '@app/platform/data/loader.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { CropperService } from '@app/shared/data/images/cropper.service';
import type { Contact } from '@common/wire/contacts';
import type { CurrentUser } from '@common/wire/session';
import { AddressBookService } from './address-book.service';

/** Changes the portrait of the signed-in person, or of somebody whom they look after. */
@Injectable({ providedIn: 'root' })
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
    const answer = await this.cropper.getImage(
      fileSelect,
      member.userAccountId,
      'New Profile image',
      300,
      300,
      'profile',
      true,
      false,
      undefined,
      undefined,
      'brivel',
      !!member.portraitSource && member.hasProfileImage,
    );
    if (answer === 'removeImage') {
      await this.remove(member);
    } else if (answer && 'data' in answer && answer.data) {
      await this.show(member, answer.data, true);
      return true;
    }
    return false;
  }

  /** Removes the portrait. It stays visible until the server has deleted it. */
  private async remove(member: Contact | CurrentUser): Promise<void> {
    const { address, userAccountId } = member;
    if (!address) return;
    const save = () =>
      this.addressBook.updateProfileFields({
        addressId: address.addressId,
        addressBookId: address.addressBookId,
        updateFields: { portraitSource: '' },
        targetUserAccountId: userAccountId,
        sendConfirmationEmail: false,
      });
    if (await this.loader.withLoader(save, 5000)) {
      await this.show(member, '', false);
    }
  }

  private async show(
    { userAccountId }: Contact | CurrentUser,
    portraitSource: string,
    hasProfileImage: boolean,
  ): Promise<void> {
    const user = this.account.getCurrentUser();
    if (userAccountId === user.userAccountId) {
      const own = { ...user, portraitSource, hasProfileImage, lastEdited: Date.now() };
      delete own.localPortraitSource;
      this.account.updateContactIsMe(own, true);
    }
    const contact = hasProfileImage && this.addressBook.getContactSync(userAccountId);
    if (contact) {
      await this.addressBook.profilePictureUpdate({ ...contact, portraitSource });
    }
  }
}
