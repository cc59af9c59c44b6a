/*
 * Changes the signed-in person's portrait. `getImage` passes the chosen file to the cropper and
 * acts on the answer: a new picture goes straight to `show`, while a removal must first be saved
 * through the address book. `show` then updates the current user and, for a new picture, the
 * matching contact.
 */
import { inject, Injectable } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { CropperService } from '@app/shared/data/images/cropper.service';

/** The signed-in person's own picture. */
@Injectable({ providedIn: 'root' })
export class PortraitService {
  private readonly account = inject(UserAccountService);
  private readonly book = inject(AddressBookService);
  private readonly cropper = inject(CropperService);
  private readonly loader = inject(LoaderService);

  /** Lets the person choose a new one, or none any more. True when there is a new one. */
  async getImage(fileSelect: HTMLInputElement): Promise<boolean> {
    const user = this.account.getCurrentUser();
    const answer = await this.cropper.getImage(
      fileSelect,
      user.userAccountId,
      'New Profile image',
      300,
      300,
      'profile',
      false,
      false,
      undefined,
      undefined,
      'brivel',
      !!user.portraitSource && user.hasProfileImage,
    );
    // This case has to come first, because `in` throws on a string. A removal still returns false.
    if (answer === 'removeImage') await this.remove();
    else if (answer && 'data' in answer && answer.data) {
      await this.show(answer.data, true);
      return true;
    }
    return false;
  }

  /** The old one stays until the server has let it go. */
  private async remove(): Promise<void> {
    const { address, userAccountId } = this.account.getCurrentUser();
    // Without an address there are no ids to save the change under.
    if (!address) return;
    const save = () =>
      this.book.updateProfileFields({
        addressId: address.addressId,
        addressBookId: address.addressBookId,
        updateFields: { portraitSource: '' },
        targetUserAccountId: userAccountId,
        sendConfirmationEmail: false,
      });
    // If saving gives no truthy result, the old picture stays.
    if (await this.loader.withLoader(save, 5000)) await this.show('', false);
  }

  private async show(portraitSource: string, hasProfileImage: boolean): Promise<void> {
    // A copy, so the `delete` below doesn't touch the object that the account service returned.
    const user = {
      ...this.account.getCurrentUser(),
      portraitSource,
      hasProfileImage,
      lastEdited: Date.now(),
    };
    delete user.localPortraitSource;
    this.account.updateContactIsMe(user, true);
    // After a removal this is false, so the contact isn't updated here.
    const contact = hasProfileImage && this.book.getContactSync(user.userAccountId);
    if (contact) await this.book.profilePictureUpdate({ ...contact, portraitSource });
  }
}
